/*
 * Checks from which longer side on upscaling no longer gains enough.
 */
import { expect, test } from 'vitest';
import { isWorthUpscaling } from './tool-input.ts';

test('a picture is enlarged only if it grows by a fifth', () => {
  // 3000 pixels need a result of at least 3600, 3100 one of 3720.
  const sides = [900, 1800, 3000, 3100, 3600];
  expect(sides.filter(isWorthUpscaling)).toEqual([900, 1800, 3000]);
});
