import { pause } from '../shared/pause.ts';

const LOOK_AGAIN_MS = 1000;
/**
 * How long to wait for a count. The process that counts may be busy, and the question about closing
 * can't wait for it.
 */
const LONGEST_COUNT_MS = 2000;
/**
 * A process that has not answered for this long hangs, and no longer keeps the window from closing.
 */
const LONGEST_SILENCE_MS = 2 * 60_000;

/**
 * How long a new order counts as running by itself, until the processes have had time to count it.
 */
const ON_ITS_WAY_MS = 2000;

type Count = () => Promise<number>;

export type RunningOrders = ReturnType<typeof createRunningOrders>;

/**
 * Counts the generations that would be lost if the application ended, because their service can't
 * be asked for the result later. Each of the given functions counts those of one process.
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
    // A process that is too busy to count may be busy with exactly the orders that are unanswered.
    return counts.includes(undefined) ? Math.max(known, unanswered) : known;
  }

  async function watch() {
    if (isWatching) return;
    isWatching = true;
    // Go on after the answer: it may only say that the result comes later.
    while ((await countLosses()) > 0 || unanswered > 0) await pause(LOOK_AGAIN_MS);
    isWatching = false;
  }

  return {
    countLosses,

    /**
     * Whether generations may be lost. Answers at once, so that closing and shutting down are not
     * delayed for nothing.
     */
    mayLose: () => isWatching,

    /** Call this with the answer to each generation request. */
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

/**
 * Wraps a count so that it answers within `LONGEST_COUNT_MS`: with nothing while the count is not
 * known. A second call shares the first one's question.
 */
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
