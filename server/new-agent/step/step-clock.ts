import type { SilenceLimits } from './silence-limits.ts';

const MODEL_WAITING_NOTICE_MS = 15_000;

/** Watches one answer of a model, first for its beginning and then for pauses. */
export function startStepClock(
  { firstEventMs, idleMs }: SilenceLimits,
  on: { waiting(elapsedMs: number): void; noFirstEvent(): void; idle(): void },
) {
  const awaitFirst = () => [
    after(MODEL_WAITING_NOTICE_MS, () => on.waiting(MODEL_WAITING_NOTICE_MS)),
    after(firstEventMs, on.noFirstEvent),
  ];
  let untilFirst = awaitFirst();
  let untilNext: NodeJS.Timeout | undefined;

  const stopAwaitingFirst = () => {
    for (const timer of untilFirst) clearTimeout(timer);
    untilFirst = [];
  };
  const pause = () => clearTimeout(untilNext);
  return {
    /** The model has not been told everything yet. */
    telling() {
      if (!untilFirst.length) return;
      stopAwaitingFirst();
      untilFirst = awaitFirst();
    },
    /** The model has said something. */
    heard() {
      stopAwaitingFirst();
      pause();
      untilNext = after(idleMs, on.idle);
    },
    /** The model waits for us, not we for it. */
    pause,
    stop() {
      stopAwaitingFirst();
      pause();
    },
  };
}

const after = (ms: number, act: () => void) => (ms > 0 ? setTimeout(act, ms).unref() : undefined);
