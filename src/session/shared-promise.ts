/** Calls during a run share its result. Once it has ended, the next call starts another run. */
export function shareWhilePending<Value>(run: () => Promise<Value>) {
  let pending: Promise<Value> | undefined;
  return () => {
    pending ??= run().finally(() => {
      pending = undefined;
    });
    return pending;
  };
}

/**
 * Runs once and shares the result with all callers. Only after an error does the next call run it again.
 */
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
