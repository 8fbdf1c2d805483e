/*
 * Checks how many edges a selection shows, and the exact path of a curve that runs backwards.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { visibleConnections } from '../edges/ConnectionEdges.tsx';
import { buildEdgePath } from './edge-path.ts';

test('edges show for the selected nodes, or for all', () => {
  // No node has the id `gone`, so only a–b and b–c can be drawn.
  const nodes = [
    makeNode('a'),
    makeNode('b', 'Image', { parentIds: ['a', 'gone'] }),
    makeNode('c', 'Image', { parentIds: ['b'] }),
  ];
  const shown = (selectedNodeIds: string[], hide: boolean) =>
    visibleConnections({ nodes, selectedNodeIds }, hide).length;
  expect([shown([], true), shown(['a'], true), shown(['b'], true), shown([], false)]).toEqual([
    0, 1, 2, 2,
  ]);
  // The bend is 100 / 2 = 50, giving handles at 50 and -100 - 50 = -150.
  expect(buildEdgePath({ x: 0, y: 0 }, { x: -100, y: 50 })).toBe('M 0 0 C 50 0, -150 50, -100 50');
});
