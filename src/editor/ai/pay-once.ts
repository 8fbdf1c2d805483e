import { withTimeout } from './with-timeout.ts';

interface Order {
  answer: Promise<unknown>;
  isAnswered: boolean;
  isAwaited: boolean;
  onLate?(): void;
}

interface Wish<Answer> {
  /** All that is asked for. */
  about: unknown;
  order(): Promise<Answer>;
  patienceMs: number;
  tooLong: string;
  /** The answer has come, and nobody waits for it any more. */
  onLate?(): void;
  /** Ordered anew it would come out the same, so whoever has taken it back gets it again. */
  isAlwaysSame?: boolean;
}

/** Each may hold whole pictures. */
const MOST_ANSWERS = 6;

/** By all that was asked for. They outlast the editor: it may be closed and opened meanwhile. */
const orders = new Map<string, Order>();

/**
 * Whoever gave up waiting asks for the same again. That is the same order, still under way or done by
 * now, and is not paid for twice.
 */
export async function payOnce<Answer>({
  about,
  order: place,
  patienceMs,
  tooLong,
  onLate,
  isAlwaysSame,
}: Wish<Answer>) {
  const key = JSON.stringify(about);
  const order = orders.get(key) ?? start(key, place);
  Object.assign(order, { isAwaited: true, onLate });
  try {
    const answer = await withTimeout(order.answer as Promise<Answer>, patienceMs, tooLong);
    if (!isAlwaysSame) orders.delete(key);
    return answer;
  } finally {
    order.isAwaited = false;
  }
}

function start(key: string, place: () => Promise<unknown>) {
  const order: Order = { answer: place(), isAnswered: false, isAwaited: true };
  orders.set(key, order);
  order.answer.then(
    () => {
      order.isAnswered = true;
      forgetOldest();
      if (!order.isAwaited) order.onLate?.();
    },
    () => orders.delete(key),
  );
  return order;
}

function forgetOldest() {
  const answered = [...orders].filter(([, { isAnswered }]) => isAnswered);
  for (const [key] of answered.slice(0, -MOST_ANSWERS)) orders.delete(key);
}
