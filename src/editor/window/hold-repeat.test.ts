/*
 * Checks with fake timers that a short press acts once, a long one repeats, and the click after a
 * long or lost press adds nothing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createHoldRepeat } from './hold-repeat.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const createCounted = () => {
  const act = vi.fn();
  return { ...createHoldRepeat(act), count: () => act.mock.calls.length };
};

// In 1000 ms the action runs at 400 ms and then every 80 ms up to 960 ms, which makes 8. After 100
// ms only the click or the key's release acts.
test.each([
  { heldFor: 100, steps: 1 },
  { heldFor: 1000, steps: 8 },
])('held for $heldFor ms it acts $steps times, by pointer and by key', ({ heldFor, steps }) => {
  const pointer = createCounted();
  pointer.press();
  vi.advanceTimersByTime(heldFor);
  pointer.release();
  pointer.click();
  expect(pointer.count()).toBe(steps);
  // Runs the zero-delay timer of the release, after which a click counts again.
  vi.runAllTimers();
  pointer.click();
  expect(pointer.count()).toBe(steps + 1);

  const key = createCounted();
  key.pressKey('Enter');
  vi.advanceTimersByTime(heldFor);
  key.pressKey('Enter');
  key.releaseKey('Enter');
  expect(key.count()).toBe(steps);
});

test('a press that the window loses does nothing more, and the next one counts', () => {
  const hold = createCounted();
  hold.press();
  vi.advanceTimersByTime(400);
  hold.stop();
  vi.advanceTimersByTime(1000);
  hold.release();
  hold.click();
  expect(hold.count()).toBe(1);
  vi.runAllTimers();
  hold.press();
  hold.release();
  hold.click();
  expect(hold.count()).toBe(2);
});
