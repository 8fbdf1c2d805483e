import { pause } from '../pause.ts';

/** How soon a service refuses. Without an answer after that time, it has taken the order. */
const REFUSAL_MS = 1500;

/**
 * The orders that a service has refused for a moment. If all came back at once, most would be refused
 * again, and some services count that. So they come one after another: the first one after the time that the
 * service asks for, and the others soon after it, unless that was too soon once.
 */
export function createWaitingLine() {
  const waiting: (() => void)[] = [];
  let askedMs = 0;
  let waitedMs = 0;
  let isMoving = false;

  async function move() {
    if (isMoving) return;
    isMoving = true;
    let paceMs = Math.min(REFUSAL_MS, askedMs);
    while (waiting.length > 0) {
      waitedMs += askedMs;
      await pause(askedMs);
      // Those that joined meanwhile have asked for the same pause.
      askedMs = 0;
      for (let taken = 0; waiting.length > 0 && askedMs === 0; taken += 1) {
        waiting.shift()!();
        await pause(paceMs);
        if (taken > 0) paceMs = Math.max(paceMs, askedMs);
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
