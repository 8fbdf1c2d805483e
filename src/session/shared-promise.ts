/** Callers share the run in progress; once it has settled, the next call starts another. */
export function shareWhilePending<Value>(run: () => Promise<Value>) {
  let pending: Promise<Value> | undefined;
  return () => {
    pending ??= run().finally(() => {
      pending = undefined;
    });
    return pending;
  };
}

/** Runs once for everybody; only after a failure does the next call try again. */
export function runOnce<Value>(run: () => Promise<Value>) {
  let started: Promise<Value> | undefined;
  return () => {
    started ??= run().catch((failure) => {
      started = undefined;
      throw failure;
    });
    return started;
  };
}
