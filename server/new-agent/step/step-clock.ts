import type { SilenceLimits } from './silence-limits.ts';

const MODEL_WAITING_NOTICE_MS = 15_000;

/** Watches one answer of a model, first for its beginning and then for pauses. */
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
    /** The model has not been told everything yet. */
    telling() {
      if (hasBegun) return;
      startNotice();
      startLimit();
    },
    /** Something has come from there, if only a sign that somebody is at work. */
    alive() {
      if (limit) startLimit();
    },
    /** The model has said something. */
    heard() {
      hasBegun = true;
      clearTimeout(notice);
      startLimit();
    },
    /** The model waits for us, not we for it. */
    pause,
    stop() {
      // Whatever is still on its way out then would start the clock again.
      hasBegun = true;
      clearTimeout(notice);
      pause();
    },
  };
}

const after = (ms: number, act: () => void) => (ms > 0 ? setTimeout(act, ms).unref() : undefined);
