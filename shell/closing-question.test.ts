/*
 * Plays through the closing of a window on fake timers, with the message box mocked. What could be
 * lost sits in shared variables that the tests change while the window waits. `openWindow`
 * connects them to the question and to real running orders, and its `close` stands for one attempt
 * to close: it lets time pass and tells whether the window would be gone. Tests first set the
 * answer of the message box, then close, then move the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createClosingQuestion } from './closing-question.ts';
import { createRunningOrders } from './running-orders.ts';

/**
 * Vitest moves `vi.mock` above the imports, so the mock has to be hoisted too in order to exist
 * when the factory uses it.
 */
const showMessageBox = vi.hoisted(() => vi.fn());
vi.mock('electron', () => ({ app: { name: 'Morlavex' } }));
vi.mock('./dialogs.ts', () => ({ showMessageBox }));

/**
 * These are positions in the `buttons` array of the question, which the message box gives back as
 * `response`. They must follow the order used there.
 */
const [FINISH, CLOSE, STAY] = [0, 1, 2];
let running: number;
let isKept: boolean;
let isWritingFiles: boolean;

beforeEach(() => {
  vi.useFakeTimers();
  running = 0;
  isKept = true;
  isWritingFiles = false;
});
afterEach(() => {
  vi.useRealTimers();
  // This drops the recorded calls and the chosen answer, so neither reaches the next test.
  showMessageBox.mockReset();
});

/**
 * The default reads `running` at the time of the call, so a test can change the number later. A
 * test passes its own `count` to delay an answer or withhold it.
 */
function openWindow(count = async () => running) {
  const orders = createRunningOrders(count);
  const tellWaiting = vi.fn();
  const hasUnkeptChanges = () => !isKept;
  const { confirm, keepOpen } = createClosingQuestion({
    orders,
    isWritingFiles: () => isWritingFiles,
    hasUnkeptChanges,
    tellWaiting,
  });
  const closed = vi.fn();
  /** Whether the window is closed once this time has passed. */
  async function close(afterMs = 100) {
    // `confirm` leaves the event alone when nothing would be lost, and then the window closes at
    // once. Otherwise it prevents the event, and the closing shows as a call of `closed`.
    let isPrevented = false;
    const preventDefault = () => {
      isPrevented = true;
    };
    confirm({ preventDefault }, closed);
    // The async variant also lets promises settle, which `confirm` needs even at 0 ms because it
    // decides asynchronously.
    await vi.advanceTimersByTimeAsync(afterMs);
    return !isPrevented || closed.mock.calls.length > 0;
  }
  return { orders, closed, close, keepOpen, tellWaiting };
}

test('who has ordered nothing, or has everything, closes without a question', async () => {
  const { orders, close } = openWindow();
  expect(await close(0)).toBe(true);
  orders.follow(Promise.resolve());
  await vi.advanceTimersByTimeAsync(2000);
  expect(orders.mayLose()).toBe(false);
  expect(showMessageBox).not.toHaveBeenCalled();
});

test('an order whose answer was only "later" is asked about until its result is there', async () => {
  const { orders, close } = openWindow();
  running = 1;
  // The order's own promise fails while the count still says 1, so the count has to keep the
  // question alive.
  orders.follow(Promise.reject(new Error('interrupted')));
  await vi.advanceTimersByTimeAsync(60_000);
  showMessageBox.mockResolvedValue({ response: STAY });
  expect(await close()).toBe(false);
  expect(showMessageBox).toHaveBeenCalledWith(
    expect.objectContaining({ message: 'A generation is still running' }),
  );
  running = 0;
  await vi.advanceTimersByTimeAsync(2000);
  expect(await close(0)).toBe(true);
});

test('an order is asked about from the moment on in which it was given', async () => {
  const { orders, close } = openWindow();
  // The count stays 0 here, so the question can come only from the order, whose promise never
  // settles.
  orders.follow(new Promise(() => {}));
  showMessageBox.mockResolvedValue({ response: STAY });
  expect(await close()).toBe(false);
  expect(showMessageBox).toHaveBeenCalledOnce();
});

test('"Finish first" also waits for what the queue starts next', async () => {
  const { orders, closed, close } = openWindow();
  running = 1;
  orders.follow(new Promise(() => {}));
  showMessageBox.mockResolvedValue({ response: FINISH });
  expect(await close(5000)).toBe(false);
  running = 0;
  // One second has room for two looks, 500 ms apart, which is one short of the three quiet ones
  // that closing takes. The next job then sets the number of quiet looks back to zero.
  await vi.advanceTimersByTimeAsync(1000);
  running = 1;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(closed).not.toHaveBeenCalled();
  running = 0;
  // Three quiet looks take 1500 ms, so two seconds are enough.
  await vi.advanceTimersByTimeAsync(2000);
  expect(closed).toHaveBeenCalledOnce();
});

test('"Finish first" tells what it waits for, and can be taken back', async () => {
  const { orders, closed, close, keepOpen, tellWaiting } = openWindow();
  running = 2;
  orders.follow(new Promise(() => {}));
  showMessageBox.mockResolvedValue({ response: FINISH });
  await close(5000);
  expect(tellWaiting).toHaveBeenLastCalledWith({
    generations: 2,
    isWritingFiles: false,
    isSaving: false,
  });
  // Taking it back makes the waiting attempt outdated, so it ends without closing although nothing
  // runs any more.
  keepOpen();
  running = 0;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(tellWaiting).toHaveBeenLastCalledWith(undefined);
  expect(closed).not.toHaveBeenCalled();
});

test('"Finish first" takes the silence of a busy process for no end', async () => {
  const count = vi.fn(async () => running);
  const { orders, closed, close } = openWindow(count);
  running = 1;
  const order = Promise.withResolvers<void>();
  orders.follow(order.promise);
  showMessageBox.mockResolvedValue({ response: FINISH });
  expect(await close()).toBe(false);
  const busy = Promise.withResolvers<number>();
  // One count now stays unanswered, while `running` is already 0. Silence must not pass for a
  // quiet look, even after a minute.
  count.mockReturnValueOnce(busy.promise);
  running = 0;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(closed).not.toHaveBeenCalled();
  busy.resolve(1);
  order.resolve();
  await vi.advanceTimersByTimeAsync(5000);
  expect(closed).toHaveBeenCalledOnce();
});

test('"Finish first" waits for no process that hangs', async () => {
  // Neither the count nor the order ever answers. The closing question itself sets no time limit
  // on a look, so the running orders have to give up at some point. The test wants that after the
  // first minute and within three minutes in all.
  const { orders, closed, close } = openWindow(() => new Promise(() => {}));
  orders.follow(new Promise(() => {}));
  showMessageBox.mockResolvedValue({ response: FINISH });
  expect(await close(60_000)).toBe(false);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(closed).toHaveBeenCalledOnce();
});

test('changes that could not be written are asked about, and saved first if that is wanted', async () => {
  isKept = false;
  const { closed, close } = openWindow();
  showMessageBox.mockResolvedValue({ response: FINISH });
  expect(await close(60_000)).toBe(false);
  expect(showMessageBox).toHaveBeenCalledWith(
    expect.objectContaining({
      message: 'Your latest changes are not saved',
      buttons: ['Save first, then close', 'Close now', "Don't close"],
    }),
  );
  // The next looks find nothing left to save, and the third one in a row closes the window.
  isKept = true;
  await vi.advanceTimersByTimeAsync(2000);
  expect(closed).toHaveBeenCalledOnce();
});

test('files that are being written are asked about, and completed first if that is wanted', async () => {
  isWritingFiles = true;
  const { closed, close } = openWindow();
  showMessageBox.mockResolvedValue({ response: FINISH });
  expect(await close(60_000)).toBe(false);
  expect(showMessageBox).toHaveBeenCalledWith(
    expect.objectContaining({ message: 'Files are still on their way' }),
  );
  isWritingFiles = false;
  await vi.advanceTimersByTimeAsync(2000);
  expect(closed).toHaveBeenCalledOnce();
});

test('when the closing that was agreed to fails, the next one is asked about again', async () => {
  isKept = false;
  const { closed, close } = openWindow();
  showMessageBox.mockResolvedValue({ response: CLOSE });
  // The first closing reports failure, which withdraws the consent. Without that, the second
  // attempt would pass without a question. Later calls return undefined, which counts as success.
  closed.mockReturnValueOnce(false);
  await close();
  await close();
  expect(showMessageBox).toHaveBeenCalledTimes(2);
});

test('whatever would be lost is named in one question', async () => {
  [running, isKept] = [2, false];
  const { orders, close } = openWindow();
  orders.follow(new Promise(() => {}));
  showMessageBox.mockResolvedValue({ response: CLOSE });
  // "Close now" skips the waiting loop, so the default 100 ms are enough.
  expect(await close()).toBe(true);
  expect(showMessageBox).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      message: '2 generations are still running\nYour latest changes are not saved',
    }),
  );
});
