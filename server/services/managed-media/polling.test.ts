/*
 * Checks how createPatience spaces its polls, which failures it asks about again and how it ends
 * at the deadline. Fake timers hold the clock still, and the sleep handed in by patience() moves
 * it by exactly the time it was asked to wait. Deadlines of minutes are therefore reached at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../../shared/failure.ts';
import { createPatience, nextManagedVideoPollDelay, taskEnded } from './polling.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Remembers each wait, and lets the time pass without it. */
function patience(videoTimeoutMs?: number) {
  const waits: number[] = [];
  const sleep = async (ms: number) => {
    waits.push(ms);
    vi.setSystemTime(Date.now() + ms);
  };
  return { waits, ...createPatience({ videoTimeoutMs, sleep }, 'Out of time.') };
}

const refusal = (statusCode?: number, retryAfterMs?: number) =>
  new Failure('refused', { statusCode, retryAfterMs });

test('polls become rarer up to the cap, which only the gateway may exceed', async () => {
  const { waits, wait, insist } = patience();
  for (let poll = 0; poll < 8; poll += 1) {
    await wait();
    await insist(async () => 'running');
  }
  // The first wait comes before any growth. Each answer then multiplies it by 1.25, until
  // 24,414.0625 would become about 30,518 and the cap holds it at 30,000.
  expect(waits).toEqual([8000, 10_000, 12_500, 15_625, 19_531.25, 24_414.0625, 30_000, 30_000]);
  expect(nextManagedVideoPollDelay(8000, 8000, 30_000, 45_000)).toBe(45_000);
  // After a long pause that the gateway asked for, the next delay falls back to the cap. In the
  // line below, a cap of 0 stands for the default: 28,000 grows to 35,000 and is cut to 30,000.
  expect(nextManagedVideoPollDelay(45_000, 8000, 30_000)).toBe(30_000);
  expect(nextManagedVideoPollDelay(28_000, 8000, 0)).toBe(30_000);
});

test.each([
  { name: 'a lost connection', error: new TypeError('fetch failed'), asks: 2 },
  { name: 'a broken gateway', error: refusal(502), asks: 2 },
  { name: 'a refused key', error: refusal(401), asks: 2 },
  { name: 'too many requests', error: refusal(429), asks: 2 },
  { name: 'an unknown task', error: refusal(404), asks: 1 },
  { name: 'a failed task', error: taskEnded('No clip.'), asks: 1 },
])('$name is met $asks time(s)', async ({ error, asks }) => {
  const ask = vi.fn().mockRejectedValueOnce(error).mockResolvedValue('clip');
  await patience()
    .insist(ask)
    .catch((thrown) => expect(thrown).toBe(error));
  expect(ask).toHaveBeenCalledTimes(asks);
});

test('no wait goes past the deadline', async () => {
  const { waits, wait, insist } = patience(20_000);
  await wait();
  const last = refusal(429, 3_600_000);
  await expect(insist(() => Promise.reject(last))).rejects.toBe(last);
  // After 8000 of 20,000 ms, the requested hour is cut to the 12,000 that are left. The second
  // refusal then meets the deadline and is thrown itself, not as a timeout.
  expect(waits).toEqual([8000, 12_000]);
  await expect(wait()).rejects.toMatchObject({
    message: 'Out of time.',
    code: 'GENERATION_TIMEOUT',
  });
});
