import type { SilenceLimits } from './silence-limits.ts';

const MODEL_WAITING_NOTICE_MS = 15_000;

/** Checks the time limits of one answer: first until it begins, then between its parts. */
export function startStepClock(
  { firstEventMs, idleMs }: SilenceLimits,
  on: { waiting(elapsedMs: number): void; noFirstEvent(): void; idle(): void },
) {
  let hasBegun = false;
  let notice: NodeJS.Timeout | undefined;
  let limit: NodeJS.Timeout | undefined;

  const pause = () => {
    clearTimeout(limit);
    limit = undefined;
  };
  const startLimit = () => {
    pause();
    limit = hasBegun ? after(idleMs, on.idle) : after(firstEventMs, on.noFirstEvent);
  };
  const startNotice = () => {
    clearTimeout(notice);
    notice = after(MODEL_WAITING_NOTICE_MS, () => on.waiting(MODEL_WAITING_NOTICE_MS));
  };
  startNotice();
  startLimit();
  return {
    /** The request is still being sent, so the limits start again. */
    requestIsSending() {
      if (hasBegun) return;
      startNotice();
      startLimit();
    },
    /** Some data have arrived, even if they contain no text. */
    dataArrived() {
      if (limit) startLimit();
    },
    /** The model has sent a part of its answer. */
    modelAnswered() {
      hasBegun = true;
      clearTimeout(notice);
      startLimit();
    },
    /** Stops the limit while the model waits for a tool. */
    pause,
    stop() {
      // Parts that still arrive after the end must not start the limit again.
      hasBegun = true;
      clearTimeout(notice);
      pause();
    },
  };
}

const after = (ms: number, act: () => void) => (ms > 0 ? setTimeout(act, ms).unref() : undefined);
