/**
 * For code that runs in the page as well, where Node's own timers are missing. It ends early, and
 * without an error, when the signal is aborted.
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
