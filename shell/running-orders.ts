import { pause } from '../shared/pause.ts';

const LOOK_AGAIN_MS = 1000;
/** Whoever is asked to count may be busy, and the question about closing can't wait for that. */
const LONGEST_COUNT_MS = 2000;
/** Whoever says nothing for so long hangs, and the window must close all the same. */
const LONGEST_SILENCE_MS = 2 * 60_000;

/** So long an order may be on its way before anybody counts it. */
const ON_ITS_WAY_MS = 2000;

type Count = () => Promise<number>;

export type RunningOrders = ReturnType<typeof createRunningOrders>;

/**
 * Knows of the generations that have been ordered and that nobody could go on with after a restart.
 * Each of the given functions counts some of them.
 */
export function createRunningOrders(...counters: Count[]) {
  const askEach = counters.map(withoutWaiting);
  let unanswered = 0;
  let onTheirWay = 0;
  let isWatching = false;

  async function countLosses() {
    const counts = await Promise.all(askEach.map((ask) => ask()));
    const counted = counts.reduce<number>((sum, count = 0) => sum + count, 0);
    const known = Math.max(counted, onTheirWay);
    // Whoever is too busy to count may be so with the very orders whose answers are awaited.
    return counts.includes(undefined) ? Math.max(known, unanswered) : known;
  }

  async function watch() {
    if (isWatching) return;
    isWatching = true;
    // An answer may say no more than that the result comes later.
    while ((await countLosses()) > 0 || unanswered > 0) await pause(LOOK_AGAIN_MS);
    isWatching = false;
  }

  return {
    countLosses,

    /** Known at once, so that nothing else holds up the closing, or the end of the whole system. */
    mayLose: () => isWatching,

    /** To be called with the answer to each order. */
    follow(answer: Promise<unknown>) {
      unanswered += 1;
      onTheirWay += 1;
      const answered = answer.then(
        () => {},
        () => {},
      );
      answered.then(() => {
        unanswered -= 1;
      });
      Promise.race([answered, pause(ON_ITS_WAY_MS)]).then(() => {
        onTheirWay -= 1;
      });
      watch();
    },
  };
}

/** Nothing is known while the answer takes long; until it comes, nobody is asked again. */
function withoutWaiting(count: Count) {
  let asked: { at: number; answer: Promise<number> } | undefined;
  return async () => {
    asked ??= {
      at: Date.now(),
      answer: count()
        .catch(() => 0)
        .finally(() => {
          asked = undefined;
        }),
    };
    const { at, answer } = asked;
    const silence = pause(LONGEST_COUNT_MS).then(() =>
      Date.now() - at < LONGEST_SILENCE_MS ? undefined : 0,
    );
    return Promise.race([answer, silence]);
  };
}
