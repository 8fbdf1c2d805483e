import { pause } from '../pause.ts';

/** How soon a service refuses. Without an answer after that time, it has taken the order. */
const REFUSAL_MS = 1500;

/**
 * The orders that a service has refused for a moment. If all came back at once, most would be refused
 * again, so they come one after another: the first one after the time that the service asks for, and the
 * others as long as none is refused.
 */
export function createWaitingLine() {
  const waiting: (() => void)[] = [];
  let askedMs = 0;
  let waitedMs = 0;
  let isMoving = false;

  async function move() {
    if (isMoving) return;
    isMoving = true;
    while (waiting.length > 0) {
      const ms = askedMs;
      await pause(ms);
      waitedMs += ms;
      // Those that joined meanwhile have asked for the same pause.
      askedMs = 0;
      while (waiting.length > 0 && askedMs === 0) {
        waiting.shift()!();
        await pause(REFUSAL_MS);
      }
    }
    isMoving = false;
  }

  return {
    length: () => waiting.length,
    /** The time that the line has stood still until now, in all. */
    waitedMs: () => waitedMs,

    /** Waits until it is the order's turn, or until it is cancelled. One that was refused again comes first. */
    async join(ms: number, { isAgain, signal }: { isAgain: boolean; signal?: AbortSignal }) {
      askedMs = Math.max(askedMs, ms);
      await new Promise<void>((goOn) => {
        if (isAgain) waiting.unshift(goOn);
        else waiting.push(goOn);
        signal?.addEventListener('abort', () => {
          if (waiting.includes(goOn)) waiting.splice(waiting.indexOf(goOn), 1);
          goOn();
        });
        move();
      });
    },
  };
}
