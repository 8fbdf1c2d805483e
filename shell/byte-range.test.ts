/*
 * Checks how a `Range` header and a file size turn into inclusive byte positions, one row per
 * case. An end past the file is cut to its last byte, a range with no byte in the file gives null,
 * and a header of another form gives undefined.
 */
import { expect, test } from 'vitest';
import { parseByteRange } from './byte-range.ts';

test.each([
  { header: 'bytes=0-', size: 1000, range: { start: 0, end: 999 } },
  { header: ' Bytes=5-9 ', size: 1000, range: { start: 5, end: 9 } },
  { header: 'bytes=999-5000', size: 1000, range: { start: 999, end: 999 } },
  { header: 'bytes=-500', size: 1000, range: { start: 500, end: 999 } },
  { header: 'bytes=-500', size: 300, range: { start: 0, end: 299 } },
  { header: 'bytes=0-0', size: 1, range: { start: 0, end: 0 } },
  { header: 'bytes=1000-', size: 1000, range: null },
  { header: 'bytes=100-50', size: 1000, range: null },
  { header: 'bytes=-0', size: 1000, range: null },
  { header: 'bytes=0-', size: 0, range: null },
  { header: 'bytes=-5', size: 0, range: null },
  { header: 'bytes=-', size: 1000, range: undefined },
  { header: 'bytes=0-1,5-6', size: 1000, range: undefined },
  { header: 'bytes=a-b', size: 1000, range: undefined },
  { header: 'items=0-1', size: 1000, range: undefined },
])('"$header" of $size bytes', ({ header, size, range }) => {
  // `toEqual` still tells null from undefined, so swapping the two results would fail here.
  expect(parseByteRange(header, size)).toEqual(range);
});
