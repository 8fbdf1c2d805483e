/*
 * Checks how pictures are scaled and when they are refused for their size, with plain numbers in
 * place of real files.
 */
import { expect, test } from 'vitest';
import { explainSizeLimit, fitInto } from './screenshots.ts';

// In the second case the width decides: 720 / 3000 is 0.24, less than 1280 / 4000, so 4000 becomes
// 960.
test.each([
  [4000, 2250, false, { width: 1280, height: 720 }],
  [3000, 4000, false, { width: 720, height: 960 }],
  [1000, 600, false, undefined],
  [1000, 500, true, { width: 512, height: 256 }],
])('%d × %d (thumbnail: %s) gets the size %o', (width, height, isThumbnail, size) => {
  expect(fitInto({ width, height }, isThumbnail)).toEqual(size);
});

test('each picture, and all together, must be small enough to arrive', () => {
  const size = (megabytes: number) => ({ size: megabytes * 1024 * 1024 });
  expect(explainSizeLimit([size(16)], [])).toBe('Each screenshot must be 15 MB or smaller.');
  expect(explainSizeLimit([size(12)], [size(12)])).toBe('Attachments must total 22 MB or less.');
  // Exactly 22 MB together is still allowed.
  expect(explainSizeLimit([size(10)], [size(12)])).toBeUndefined();
});
