/*
 * Checks the noise threshold, the gain and the upper limit of `loudnessOf` with artificial waves.
 */
import { expect, test } from 'vitest';
import { loudnessOf } from './level-meter.ts';

test.each([
  { swing: 0, level: 0 },
  { swing: 2, level: 0 },
  { swing: 8, level: 0.4 },
  { swing: 64, level: 1 },
])('a sound that swings by $swing of 128 has the level $level', ({ swing, level }) => {
  // Samples alternate around 128, so their root mean square is swing / 128: 8 gives 0.0625, and
  // (0.0625 - 0.018) * 9 is about 0.4.
  const samples = Uint8Array.from(
    { length: 256 },
    (_, index) => 128 + (index % 2 ? swing : -swing),
  );
  expect(loudnessOf(samples)).toBeCloseTo(level, 1);
});
