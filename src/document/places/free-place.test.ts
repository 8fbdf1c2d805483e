/*
 * Checks the ways to find room for nodes: straight down, in the nearest of four directions, or by
 * a smaller width. The expected numbers follow from cards of 400 by 300 and a gap of 48.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { keepOffOthers, moveClear, moveToNearestRoom } from './free-place.ts';
import { getNodeHeight } from './node-size.ts';

const at = (x: number, y: number) => makeNode(`${x} ${y}`, 'Image', { x, y, customWidth: 400 });

// For the two in any order, the card goes to 348 below the first, still meets the one from 360 to
// 660, and ends at 708.
test.each([
  ['free', [at(-500, 0), at(0, 400)], 0],
  ['taken', [at(0, 0)], 348],
  ['taken twice, in any order', [at(100, 360), at(0, 0)], 708],
  ['between two that leave too little room', [at(0, -200), at(0, 350)], 698],
])('a place that is %s', (_what, others, y) => {
  expect(moveClear(at(0, 0), others).y).toBe(y);
});

test('a picture that will be taller than its empty card needs the room for it', () => {
  const node = makeNode('tall', 'Image', { customWidth: 300, aspectRatio: '9:16' });
  // Empty, the card is 225 high and would fit above 400. With its result it needs about 533.
  expect(moveClear(node, [at(0, 400)]).y).toBe(748);
});

test('upright variations that are made one after the other leave each other room', () => {
  const empty = (id: string) => makeNode(id, 'Image', { customWidth: 300, aspectRatio: '9:16' });
  const first = empty('first');
  const grown = getNodeHeight({ ...first, status: 'loading' });
  expect(moveClear(empty('second'), [first]).y).toBeGreaterThan(grown);
});

// Beside the column, the way right is 100 + 48 = 148, while down it is 648. In the last case, the
// card at 520 blocks the right side, so 300 + 48 down is shorter.
test.each([
  ['free', [at(-500, 0)], { x: 0, y: 0 }],
  ['beside a long column', [at(-300, -300), at(-300, 0), at(-300, 300)], { x: 148, y: 0 }],
  ['on a row', [at(-400, -250), at(50, -250)], { x: 0, y: 98 }],
  [
    'next to what fills the room beside it',
    [at(-300, -300), at(-300, 0), at(520, 0)],
    { x: 0, y: 348 },
  ],
])('several go to the nearest room when their place is %s', (_what, others, way) => {
  const moved = moveToNearestRoom([at(0, 0), at(10, 0)], others);
  expect(moved.map(({ x, y }) => ({ x, y }))).toEqual([way, { ...way, x: way.x + 10 }]);
});

test.each([
  ['as narrow as the card below asks', [at(300, 348)], { customWidth: 225 }],
  ['as wide as before beside others', [at(500, 348), at(0, 600)], {}],
  ['as wide as before on what it covers already', [at(0, 200)], {}],
])('a card that becomes upright is %s', (_, others, change) => {
  const photo = { resultUrl: '/a', resultAspectRatio: '3/4' };
  // The picture would be 533 high, and 300 are free above the card at 348, so 400 shrinks to 225.
  // The list holds the card itself, which is not in its own way.
  expect(keepOffOthers(at(0, 0), photo, [at(0, 0), ...others])).toEqual(change);
});
