import type { Page } from 'playwright-core';
import { traceEvents } from '../kit/trace.ts';

interface Mark {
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
  const events = await traceEvents<Mark>(window, 'blink.user_timing', () =>
    window.evaluate(scriptOf(gesture)),
  );
  const marks = events.filter(({ name }) => name === FRAME);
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
