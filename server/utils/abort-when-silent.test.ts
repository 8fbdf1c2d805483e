/*
 * Checks with a faked clock that the time limit counts from the last part, not from the start.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { abortWhenSilent } from './abort-when-silent.ts';

test('an answer may take its time as long as something comes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const receive = (gaps: number[]) =>
    abortWhenSilent(1000, async (signal, onPart) => {
      for (const gap of gaps) {
        vi.advanceTimersByTime(gap);
        await pause(0);
        if (signal.aborted) throw signal.reason;
        onPart();
      }
      return 'all';
    });
  // These gaps add up to 2700 ms, but none reaches 1000. Below, the second gap does.
  expect(await receive([900, 900, 900])).toBe('all');
  await expect(receive([900, 1100])).rejects.toMatchObject({ name: 'TimeoutError' });
});
