/*
 * Checks that cards are read in rows with groups kept whole, and that a step in a direction weighs
 * sideways gaps against the distance ahead.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { nodeTowards, readingOrder } from './reading-order.ts';

const at = (id: string, x: number, y: number, groupId?: string) =>
  makeNode(id, 'Text', { x, y, groupId });

test('cards are read row by row, also where a row is not quite straight', () => {
  // By y alone, c (30) would come before a (60) and b (120). The three count as one row, so x
  // decides.
  const nodes = [at('d', 0, 600), at('c', 1000, 30), at('b', 500, 120), at('a', 0, 60)];
  expect(readingOrder(nodes)).toEqual(['a', 'b', 'c', 'd']);
});

test('a group is read whole before what stands beside it', () => {
  const nodes = [
    at('beside', 500, 0),
    at('g3', 0, 400, 'g'),
    at('g1', 0, 0, 'g'),
    at('g2', 0, 200, 'g'),
  ];
  expect(readingOrder(nodes)).toEqual(['g1', 'g2', 'g3', 'beside']);
});

test('an arrow leads to the card that one would point at', () => {
  // To the right, 'near but aside' is 450 ahead and 'straight' 1000, but the vertical gap makes
  // the nearer one lose.
  const nodes = [
    at('here', 500, 500),
    at('near but aside', 950, 1100),
    at('straight', 1500, 520),
    at('above', 600, 0),
  ];
  const from = (x: -1 | 0 | 1, y: -1 | 0 | 1) =>
    nodeTowards({ x, y }, 'here', nodes, indexNodes(nodes));
  expect(from(1, 0)).toBe('straight');
  expect(from(0, -1)).toBe('above');
  expect(from(0, 1)).toBe('near but aside');
  expect(from(-1, 0)).toBeUndefined();
});
