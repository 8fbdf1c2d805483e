import { forgetWithAccount } from '../../backend/kept-for-account.ts';
import { withTimeout } from './with-timeout.ts';

interface Order {
  answer: Promise<unknown>;
  isAnswered: boolean;
  isAwaited: boolean;
  onLate?(): void;
}

interface Wish<Answer> {
  /** Everything that the result depends on. Requests with the same content share one answer. */
  about: unknown;
  order(): Promise<Answer>;
  patienceMs: number;
  tooLong: string;
  /** Called when the answer comes after the person has stopped waiting. */
  onLate?(): void;
  /** Whether another request would give the same result. Then the answer is kept and used again. */
  isAlwaysSame?: boolean;
}

/** The most answers to keep, since each may hold whole pictures. */
const MOST_ANSWERS = 6;

/** The orders by their content. They are kept when the editor is closed and opened again. */
const orders = new Map<string, Order>();
forgetWithAccount(() => {
  for (const order of orders.values()) order.onLate = undefined;
  orders.clear();
});

/**
 * Sends a paid request only once. Somebody who stopped waiting and asks for the same again gets the
 * answer of the first request, whether it is still running or finished.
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
