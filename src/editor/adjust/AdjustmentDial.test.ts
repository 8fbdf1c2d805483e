/*
 * Pins the ring's gradient text with patterns: empty at the default, full at the maximum, half at
 * 50 of 0 to 100, and filled backwards below the default.
 */
import { expect, test } from 'vitest';
import { ringOf } from './AdjustmentDial.tsx';

const signed = { min: -100, max: 100, defaultValue: 0 };
test.each([
  { value: 0, ring: /^conic-gradient\(#ffd60a 0deg/ },
  { value: 100, ring: /^conic-gradient\(#ffd60a 360deg/ },
  { value: 50, range: { ...signed, min: 0 }, ring: /^conic-gradient\(#ffd60a 180deg/ },
  // The arc ends at the top, so it starts 126° before it.
  { value: -35, ring: /^conic-gradient\(\S+ 234deg, rgba\(255,255,255,.95\) 0\)$/ },
])('at $value its ring is $ring', ({ value, range = signed, ring }) => {
  expect(ringOf(range, value, false)).toMatch(ring);
});
