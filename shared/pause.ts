/**
 * Waits for a time, or until the signal is aborted, which causes no error. It also works in the
 * page, where `node:timers` doesn't exist.
 */
export const pause = (ms: number, signal?: AbortSignal) =>
  new Promise<void>((done) => {
    if (signal?.aborted) return done();
    const timer = setTimeout(done, ms);
    signal?.addEventListener('abort', () => {
      clearTimeout(timer);
      done();
    });
  });
