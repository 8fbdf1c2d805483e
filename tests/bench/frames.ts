import type { Page } from 'playwright-core';

interface Mark {
  cat: string;
  name: string;
  /** The processor time that its thread has used, in microseconds. */
  tts: number;
}

const FRAME = 'bench:frame';
const STEPS = 120;

/**
 * What the page's main thread does for each frame of a gesture, in milliseconds: scripts, style,
 * layout, paint, and whatever else comes up until the next one.
 *
 * The page marks the start of each frame, and a trace knows how much processor time the thread had
 * used by then. So nothing counts during which the thread only waits, be it for the compositor, which
 * draws in software on machines without a graphics card, or for other programs.
 */
export async function traceFrames(window: Page, gesture: string): Promise<number[]> {
  const session = await window.context().browser()!.newBrowserCDPSession();
  const marks: Mark[] = [];
  session.on('Tracing.dataCollected', ({ value }) => {
    for (const event of value as never as Mark[]) if (event.name === FRAME) marks.push(event);
  });
  await session.send('Tracing.start', {
    traceConfig: { includedCategories: ['blink.user_timing'], excludedCategories: ['*'] },
  });
  await window.evaluate(scriptOf(gesture));
  const complete = new Promise((done) => session.once('Tracing.tracingComplete', done));
  await session.send('Tracing.end');
  await complete;
  await session.detach();
  const times = marks.map(({ tts }) => tts / 1000).sort((a, b) => a - b);
  return times.slice(1).map((time, i) => time - (times[i] as number));
}

/** Runs in the page: one step of the gesture for each frame. */
const perform = `async (gestureOf) => {
  const wheel = (options) =>
    document
      .querySelector('#canvas-background')
      .dispatchEvent(new WheelEvent('wheel', { bubbles: true, cancelable: true, ...options }));

  /** Presses the element, moves by so many pixels in each frame, and lets go. */
  const drag = (selector, dx, dy) => {
    const element = document.querySelector(selector);
    const { left, top } = element.getBoundingClientRect();
    return (i) => {
      const type = i === 0 ? 'pointerdown' : i < ${STEPS} - 1 ? 'pointermove' : 'pointerup';
      const place = { clientX: left + 5 + i * dx, clientY: top + 5 + i * dy };
      const event = { bubbles: true, pointerId: 1, buttons: 1, ...place };
      (i === 0 ? element : window).dispatchEvent(new PointerEvent(type, event));
    };
  };

  const step = gestureOf({ wheel, drag });
  for (let i = 0; i <= ${STEPS}; i += 1) {
    await new Promise(requestAnimationFrame);
    performance.mark('${FRAME}');
    if (i < ${STEPS}) step(i);
  }
}`;

const scriptOf = (gesture: string) => `(${perform})(({ wheel, drag }) => ${gesture})`;
