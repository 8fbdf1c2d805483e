import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { moveClear } from './free-place.ts';

const at = (x: number, y: number) => makeNode(`${x} ${y}`, 'Image', { x, y, customWidth: 400 });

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
  expect(moveClear(node, [at(0, 400)]).y).toBe(748);
});
