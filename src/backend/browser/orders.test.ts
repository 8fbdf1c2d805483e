/*
 * Runs `orderAtBackend` against a fake `fetch` and fake timers, to check what becomes of an order
 * when the backend is away, forgets it or finishes it late. The first answer decides which error
 * is kept ready, and the later status answers decide whether it is thrown.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { orderAtBackend } from './orders.ts';

vi.mock('./browser-key.ts', () => ({ browserKey: () => '' }));

const unreachable = () => Promise.reject(new TypeError('Failed to fetch'));
const request = { nodeId: 'node', jobId: 'job', prompt: 'A fox', imageModel: 'gpt-image-2' };
const order = () => orderAtBackend('/api/generate-image', request, 'Image generation failed');
const fetch = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('window', {});
  vi.stubGlobal('fetch', fetch.mockReset());
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('an order is waited for, however long the backend is away, and sent once', async () => {
  fetch.mockImplementation(unreachable);
  const result = order();
  // Status rounds come about every second, so hundreds of them fail here. A failed round counts as
  // no news and leaves the order followed.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  const resultUrl = '/library/images/fox.png';
  fetch.mockImplementation(async () => Response.json([{ status: 'success', resultUrl }]));
  await vi.advanceTimersByTimeAsync(1000);
  expect(await result).toMatchObject({ status: 'success', resultUrl });
  expect(fetch.mock.calls.filter(([path]) => path.startsWith('/api/generate-image'))).toHaveLength(
    1,
  );
});

test.each([
  ['was not taken', unreachable, 'nothing was ordered'],
  [
    'was taken and forgotten',
    async () => Response.json({ status: 'pending' }),
    'may have been charged',
  ],
])('an order that %s says so', async (_, answer, message) => {
  // Only the order itself gets this answer. The status round one second later gets `none`, which
  // ends the waiting with the error chosen by the first answer.
  fetch.mockImplementationOnce(answer);
  const result = expect(order()).rejects.toThrow(message);
  fetch.mockImplementation(async () => Response.json([{ status: 'none' }]));
  await vi.advanceTimersByTimeAsync(1000);
  await result;
});
