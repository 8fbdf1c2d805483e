/*
 * Checks that the search for a picture steps back from 1.95 past 1.9 to about 1.8 seconds, and
 * fails once time 0 is empty too.
 */
import { expect, test } from 'vitest';
import { findFrame } from './video-frames.ts';

test('a clip that is empty at its end gives the last picture before, and when that was', async () => {
  const draw = async (seconds: number) => (seconds <= 1.8 ? `${seconds}` : undefined);
  const { picture, seconds } = await findFrame(1.95, draw);
  expect(seconds).toBeGreaterThan(1.5);
  expect(picture).toBe(`${seconds}`);
  await expect(findFrame(1.95, async () => undefined)).rejects.toThrow('no picture');
});
