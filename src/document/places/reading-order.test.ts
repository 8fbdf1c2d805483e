/*
 * Checks that cards are sorted as a person would read them, even if those of one row differ in
 * height or are not level. The ids carry the expected order, so a result is right when they come
 * out alphabetically.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { inReadingOrder } from './reading-order.ts';

/** A card with a picture, 365 wide. */
const at = (id: string, x: number, y: number, height: number) =>
  makeNode(id, 'Image', {
    x,
    y,
    resultUrl: '/a.png',
    resultAspectRatio: `365:${height}`,
    aspectRatio: `365:${height}`,
  });

// In the last case the cards share only 55 of their 205 in height, so the higher one comes first
// although it is further right.
test.each([
  ['pages that lie a few pixels higher or lower', [at('b', 400, 12, 487), at('a', 0, 40, 487)]],
  ['a row that is laid out around its middle', [at('b', 400, 0, 649), at('a', 0, 222, 205)]],
  [
    'two small ones beside a tall one',
    [at('b', 400, 0, 205), at('d', 400, 255, 205), at('c', 800, 0, 205), at('a', 0, 0, 649)],
  ],
  [
    'a cover half a page above its pages, the last of them a little higher than the others',
    [at('a', 0, 0, 520), at('b', 570, 305, 520), at('c', 1400, 305, 520), at('d', 2060, 258, 520)],
  ],
  ['one that lies mostly lower', [at('b', 0, 150, 205), at('a', 400, 0, 205)]],
])('%s: read from left to right, row by row', (_what, nodes) => {
  const ids = inReadingOrder(nodes).map(({ id }) => id);
  expect(ids).toEqual(ids.toSorted());
});
