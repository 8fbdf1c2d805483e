/*
 * Runs followTask on a simulated clock that only the injected sleep moves.
 */
import { expect, test } from 'vitest';
import { finishedWithoutResult, followTask } from './follow-task.ts';

test('a paid result that a finished task lacks for a minute still comes', async () => {
  let passedMs = 0;
  const read = async () => {
    if (passedMs < 60_000) throw finishedWithoutResult('There is no address');
    return { status: 'success' as const };
  };
  // The looks come at 0, 3, 15, 42 and 90 s, so the fifth succeeds.
  const sleep = async (ms: number) => {
    passedMs += ms;
  };
  const task = followTask(read, { service: 'Fal', limitMs: 600_000, pauseMs: 1000, sleep });
  expect(await task).toEqual({ status: 'success' });
});
