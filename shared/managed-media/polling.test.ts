/*
 * Checks the pace, the error handling and the deadline of `pollUntilReady` without real waiting.
 * Each test passes its own `ask` to a fake clock whose `sleep` notes the pause and moves the faked
 * date forward. The recorded pauses and the number of asks then show what the polling did.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../failure.ts';
import { taskEnded } from '../services/follow-task.ts';
import { nextManagedVideoPollDelay, pollUntilReady } from './polling.ts';

beforeEach(() => {
  // This fakes `Date` too, so `vi.setSystemTime` can move the time that the polling sees.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Options with a fake clock that records each pause instead of waiting. */
function createFakeClock(videoTimeoutMs?: number) {
  const waits: number[] = [];
  const sleep = async (ms: number) => {
    waits.push(ms);
    vi.setSystemTime(Date.now() + ms);
  };
  return {
    waits,
    poll: <Result>(ask: () => Promise<Result | undefined>) =>
      pollUntilReady({ videoTimeoutMs, sleep }, 'Out of time.', ask),
  };
}

test('polls become rarer up to the cap, which only the gateway may exceed', async () => {
  const { waits, poll } = createFakeClock();
  const busy = new Failure('refused', { statusCode: 429, retryAfterMs: 45_000 });
  const answers = Array.from({ length: 8 }, () => Promise.resolve<string | undefined>(undefined));
  await poll(async () => {
    // After eight pauses the ninth ask fails, and its 45 seconds beat the cap of 30. The tenth ask
    // finds `answers` empty and gets the clip.
    if (waits.length === 8) throw busy;
    return answers.length > 0 ? answers.shift() : 'clip';
  });
  expect(waits).toEqual([
    8000, 10_000, 12_500, 15_625, 19_531.25, 24_414.0625, 30_000, 30_000, 45_000,
  ]);
  expect(nextManagedVideoPollDelay(45_000, 8000, 30_000)).toBe(30_000);
  // A cap of 0 means the default: 28,000 * 1.25 = 35,000, cut to 30,000.
  expect(nextManagedVideoPollDelay(28_000, 8000, 0)).toBe(30_000);
});

test.each([
  { name: 'a lost connection', error: new TypeError('fetch failed'), asks: 2 },
  { name: 'too many requests', error: new Failure('refused', { statusCode: 429 }), asks: 2 },
  { name: 'an unknown task', error: new Failure('refused', { statusCode: 404 }), asks: 2 },
  { name: 'a failed task', error: taskEnded('No clip.'), asks: 1 },
])('$name is met $asks time(s)', async ({ error, asks }) => {
  const ask = vi.fn().mockRejectedValueOnce(error).mockResolvedValue('clip');
  await createFakeClock()
    .poll(ask)
    .catch((thrown) => expect(thrown).toBe(error));
  expect(ask).toHaveBeenCalledTimes(asks);
});

test('no wait goes past the deadline', async () => {
  const { waits, poll } = createFakeClock(20_000);
  await expect(poll(async () => undefined)).rejects.toMatchObject({
    message: 'Out of time.',
    code: 'GENERATION_TIMEOUT',
  });
  // After 18 seconds the next pause of 12.5 would end at 30.5, past the limit of 20, so it isn't
  // begun.
  expect(waits).toEqual([8000, 10_000]);
});

test('a night in which the computer slept is no waiting time', async () => {
  const { poll } = createFakeClock();
  const ask = vi.fn().mockResolvedValue('clip');
  for (const trouble of ['before the night', 'after it']) {
    // Each of the two asks takes eight hours and fails, yet the 15-minute limit must not end the
    // polling.
    ask.mockImplementationOnce(async () => {
      vi.setSystemTime(Date.now() + 8 * 60 * 60_000);
      throw new TypeError(trouble);
    });
  }
  expect(await poll(ask)).toBe('clip');
});
