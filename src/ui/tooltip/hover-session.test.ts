/*
 * Checks the delays and the effect of a press with fake timers, on two controls that share one
 * session.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createHover, createHoverSession } from './hover-session.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function row() {
  const session = createHoverSession();
  const [first, second] = [createHover(session), createHover(session)];
  first.start();
  second.start();
  const open = () => [first, second].map(({ store }) => store.getState().isOpen);
  return { first, second, open };
}

test('the first label takes its time, the next one shows at once', () => {
  const { first, second, open } = row();
  first.enter();
  vi.advanceTimersByTime(799);
  expect(open()).toEqual([false, false]);
  vi.advanceTimersByTime(1);
  expect(open()).toEqual([true, false]);
  first.leave();
  // The session ends 280 ms after the pointer leaves. At 279 it is still active, so the second
  // label skips the 800 ms; after the 300 ms below it is over, and the first label has to wait
  // again.
  vi.advanceTimersByTime(279);
  second.enter();
  expect(open()).toEqual([false, true]);
  second.leave();
  vi.advanceTimersByTime(300);
  first.enter();
  expect(open()).toEqual([false, false]);
});

test('a pressed control shows its label only after the pointer came back', () => {
  const { first, open } = row();
  first.enter();
  vi.advanceTimersByTime(800);
  first.press();
  expect(open()).toEqual([false, false]);
  // The pointer hasn't left since the press, so this call is ignored and starts no timer.
  first.enter();
  vi.advanceTimersByTime(2000);
  expect(open()).toEqual([false, false]);
  first.leave();
  first.enter();
  vi.advanceTimersByTime(800);
  expect(open()).toEqual([true, false]);
});
