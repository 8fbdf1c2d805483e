/*
 * Checks how a scale is built from its options and how raw numbers are brought to it, also when it
 * has no length or when a range limits the free places.
 */
import { expect, test } from 'vitest';
import { fractionOf, scaleOf, snap, snapApart, stopsOf } from './slider-scale.ts';

// Steps count from `min`, so the raw 11 chooses among 5, 15 and 20. The list of steps may be
// unsorted, with strings and duplicates, and `max: 3` doesn't limit it.
test.each([
  { options: {}, raw: 33.4, value: 33 },
  { options: { min: 5, max: 20, step: 10 }, raw: 11, value: 15 },
  // The last step is shorter than the others.
  { options: { max: 10, step: 4 }, raw: 10, value: 10 },
  { options: { max: 1, step: 0.1 }, raw: 0.29, value: 0.3 },
  { options: { steps: [50, '0', 10, 10], max: 3 }, raw: 26, value: 10 },
  { options: { steps: [50, '0', 10, 10], max: 3 }, raw: 35, value: 50 },
  // A single allowed value is ignored.
  { options: { steps: [7, 7] }, raw: 3, value: 3 },
])('$raw becomes $value with $options', ({ options, raw, value }) => {
  // `toBe` is exact, so 0.30000000000000004 wouldn't pass for 0.3.
  expect(snap(scaleOf(options), raw)).toBe(value);
});

// Dividing by the length would give 0 / 0, which is NaN and no usable position.
test('a scale without a length begins and ends at its start', () => {
  const scale = scaleOf({ min: 4, max: 4 });
  expect(fractionOf(scale, 4)).toBe(0);
  expect(snap(scale, 9)).toBe(4);
  expect(stopsOf(scale)).toEqual([4]);
});

test('an end of a range takes the nearest place that is free', () => {
  const scale = scaleOf({ step: 10 });
  // Of the tens up to 47, 40 is the nearest to 80.
  expect(snapApart(scale, 80, (value) => value <= 47)).toBe(40);
  expect(snapApart(scale, 80, () => false)).toBeUndefined();
});
