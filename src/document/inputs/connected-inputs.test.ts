/*
 * Checks which parents become inputs and in what order, how two ids swap places, and how many
 * columns the inputs fill.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../node-index.ts';
import { getConnectedInputs, inputColumns, swapIds } from './connected-inputs.ts';

// The text, the missing id and the empty image take no place. The clip counts through its last
// frame, so seven of the nine pictures fit after it.
test('the first eight parents with media are the inputs, in their order', () => {
  const pictures = Array.from({ length: 9 }, (_, i) =>
    makeNode(`p${i}`, 'Image', { status: 'success', resultUrl: `/library/images/${i}.png` }),
  );
  const others = [
    makeNode('text', 'Text', { prompt: 'Mist' }),
    makeNode('empty'),
    makeNode('clip', 'Video', { lastFrame: '/library/images/last.png' }),
  ];
  const parentIds = ['text', 'clip', 'gone', 'empty', ...pictures.map(({ id }) => id)];
  const node = makeNode('node', 'Image', { parentIds });
  const ids = getConnectedInputs(node, indexNodes([...pictures, ...others])).map(
    ({ source }) => source.id,
  );
  expect(ids).toEqual(['clip', 'p0', 'p1', 'p2', 'p3', 'p4', 'p5', 'p6']);
});

test.each([
  ['a', 'c', ['c', 'b', 'a']],
  ['a', 'a', undefined],
  ['a', 'gone', undefined],
])('swapping %s and %s gives %o', (a, b, swapped) => {
  expect(swapIds(['a', 'b', 'c'], a, b)).toEqual(swapped);
});

// The steps keep the inputs within two rows: a fifth input needs a third column, a seventh a
// fourth.
test.each([
  [1, 1],
  [2, 2],
  [4, 2],
  [5, 3],
  [7, 4],
])('%i inputs stand in %i columns', (count, columns) => {
  expect(inputColumns(count)).toBe(columns);
});
