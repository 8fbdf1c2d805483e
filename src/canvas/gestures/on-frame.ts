/** Runs the work in the next frame, once for all calls of `ask` until then. */
export function onFrame(work: () => void) {
  let frame = 0;
  const run = () => {
    frame = 0;
    work();
  };
  return {
    ask() {
      frame ||= requestAnimationFrame(run);
    },
    /** Runs work that is due now instead of in the next frame. */
    flush() {
      if (!frame) return;
      cancelAnimationFrame(frame);
      run();
    },
    cancel() {
      cancelAnimationFrame(frame);
      frame = 0;
    },
  };
}
