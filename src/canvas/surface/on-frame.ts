type FrameWork = (now: number) => void;

const due = new Set<FrameWork>();
let isAwaitingFrame = false;

function awaitFrame() {
  isAwaitingFrame = due.size > 0;
  if (isAwaitingFrame) requestAnimationFrame(runDueWork);
}

function runDueWork(now: number) {
  const done = new Set<FrameWork>();
  try {
    // A Set also visits what is added during the loop, so what follows from a movement is drawn together
    // with it.
    for (const work of due) {
      if (done.has(work)) continue;
      done.add(work);
      due.delete(work);
      work(now);
    }
  } finally {
    awaitFrame();
  }
}

/** Runs the work in the next frame, once for all calls of `ask` until then. */
export function onFrame(work: FrameWork) {
  return {
    ask() {
      due.add(work);
      if (!isAwaitingFrame) awaitFrame();
    },
    /** Runs work that is due now instead of in the next frame. */
    flush() {
      if (due.delete(work)) work(performance.now());
    },
    cancel() {
      due.delete(work);
    },
  };
}
