/*
 * Checks the changes that connecting and disconnecting return for plain lists of nodes, and which
 * edges are drawn for a selection.
 */
import { expect, test } from 'vitest';
import { visibleConnections } from '../edges/ConnectionEdges.tsx';
import { buildEdgePath } from '../edges/edge-path.ts';
import { makeNode } from '../testing.ts';
import { connectNodes, disconnectNodes } from './connecting.ts';

/**
 * Undefined when there is no change or one of another kind, so a refused connection fails the
 * comparison.
 */
const patched = (changes: ReturnType<typeof connectNodes>) =>
  changes[0]?.kind === 'patch' ? changes[0].patch : undefined;

test('a node takes every source that may feed it, in order, and the others are left out', () => {
  const nodes = [
    makeNode('text', 'Text'),
    makeNode('a'),
    makeNode('b'),
    makeNode('sound', 'Audio'),
    makeNode('target', 'Image', { parentIds: ['b'] }),
  ];
  // "b" is a parent already and the sound is refused, so "a" and "text" line up behind "b" in the
  // order given.
  expect(patched(connectNodes(['a', 'sound', 'b', 'text'], 'target', nodes))).toEqual({
    parentIds: ['b', 'a', 'text'],
  });
  expect(connectNodes(['sound'], 'target', nodes)).toEqual([]);
});

test('of two clips only the first gives its frame to an image', () => {
  const nodes = [makeNode('v', 'Video'), makeNode('w', 'Video'), makeNode('image')];
  expect(patched(connectNodes(['v', 'w'], 'image', nodes))).toMatchObject({
    parentIds: ['v'],
    selectedVideoFrameSourceNodeId: 'v',
  });
});

test('a clip made from a clip takes its ratio while none was chosen', () => {
  const source = makeNode('v', 'Video', { aspectRatio: '9:16' });
  const target = makeNode('w', 'Video', { aspectRatio: 'Auto' });
  // "Auto" counts as no choice, so the source's "9:16" goes into the patch.
  expect(patched(connectNodes(['v'], 'w', [source, target]))).toMatchObject({
    aspectRatio: '9:16',
  });
});

test('taking one input away keeps the order of the others', () => {
  const nodes = [makeNode('c', 'Image', { parentIds: ['x', 'y', 'z'] })];
  expect(patched(disconnectNodes({ parentId: 'y', childId: 'c' }, nodes))).toEqual({
    parentIds: ['x', 'z'],
  });
});

test('edges show for the selected nodes, or for all', () => {
  const nodes = [
    makeNode('a'),
    makeNode('b', 'Image', { parentIds: ['a', 'gone'] }),
    makeNode('c', 'Image', { parentIds: ['b'] }),
  ];
  const shown = (selectedNodeIds: string[], hide: boolean) =>
    visibleConnections({ nodes, selectedNodeIds }, hide).length;
  // The edges are a-b and b-c; "gone" has no node and gives none. Selecting "a" shows the first,
  // selecting "b" both, as it ends one and starts the other.
  expect([shown([], true), shown(['a'], true), shown(['b'], true), shown([], false)]).toEqual([
    0, 1, 2, 2,
  ]);
  // The control points lie 50 outside the ends, at 0 + 50 and -100 - 50, so the edge leaves to the
  // right even when its target is on the left.
  expect(buildEdgePath({ x: 0, y: 0 }, { x: -100, y: 50 })).toBe('M 0 0 C 50 0, -150 50, -100 50');
});
