/** Runs the work once in the next frame, however often it is asked for until then. */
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
    /** What is still waiting happens at once. */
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
