/*
 * Checks that a drag scales several nodes by one shared factor, within the limits on their widths.
 * Drag distances are given as a share of the nodes' common box, so the expected numbers follow
 * from that share alone.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../node-index.ts';
import { getNodesBounds } from './node-size.ts';
import { resizeNodesByDrag } from './resize-nodes.ts';

/**
 * Dragging by the same share of width and height lies exactly on the diagonal, so the wanted scale
 * is 1 + share: 0.5 gives 1.5, and a gap of 400 becomes 600.
 */
const resize = (nodes: ReturnType<typeof makeNode>[], share: number) => {
  const { left, top, right, bottom } = getNodesBounds(nodes, indexNodes(nodes));
  return resizeNodesByDrag(
    nodes,
    (right - left) * share,
    (bottom - top) * share,
    indexNodes(nodes),
  );
};

const row = [0, 400, 800].map((x) => makeNode(`n${x}`, 'Image', { x, y: 10 }));

test('nodes grow with the diagonal and keep their places to one another', () => {
  expect(resize(row, 0.5)).toEqual([
    { id: 'n0', x: 0, y: 10, customWidth: 547.5 },
    { id: 'n400', x: 600, y: 10, customWidth: 547.5 },
    { id: 'n800', x: 1200, y: 10, customWidth: 547.5 },
  ]);
});

test.each([
  ['too small', row, -0.9, 200],
  ['too large', row, 9, 1000],
  ['too small, whatever that makes of the others', unequal(), 0, 200],
])('no node gets %s', (_what, nodes, share, width) => {
  expect(resize(nodes, share)[0]?.customWidth).toBe(width);
});

/**
 * A function declaration is hoisted, so the table above can call it while the module loads; a
 * const here would throw.
 */
function unequal() {
  return [makeNode('style', 'Style'), makeNode('wide', 'Image', { customWidth: 1000 })];
}
