/*
 * Applies small transactions to small canvases and compares the coordinates that come out. The
 * tests describe operations with create and connect and hand them to place, which runs the
 * transaction, throws if it is refused, checks that no two cards overlap and returns positions by
 * name. Expected values are built from card sizes and gaps written out here, so a change of those
 * sizes elsewhere has to be repeated in this arithmetic.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { getNodeBoxes } from '../places/node-size.ts';
import { type AgentPlacement, applyCanvasTransactionWithPlacement } from './placement.ts';
import { CAPABILITIES, documentOf } from './testing.ts';

/**
 * All nodes ask for the same point, so two of them would cover each other if placement left them
 * where they were asked for.
 */
const create = (...names: string[]) => ({
  type: 'createNodes',
  nodes: names.map((clientRef) => ({ clientRef, type: 'Image', position: { x: 5, y: 7 } })),
});
const connect = (...pairs: [string, string][]) => {
  // The first letter decides the kind of reference: "A" becomes a clientRef and "a" a nodeId.
  // Nodes already on the canvas therefore need ids in lower case to be connected here.
  const refer = (name: string) => (/^[A-Z]/.test(name) ? { clientRef: name } : { nodeId: name });
  const connections = pairs.map(([from, to]) => ({ source: refer(from), target: refer(to) }));
  return { type: 'connectNodes', connections };
};

/**
 * The position of each node after the transaction. Names of the agent's nodes begin with a capital
 * letter.
 */
function place(nodes: WorkflowNode[], operations: unknown[], agentPlacement?: AgentPlacement) {
  const result = applyCanvasTransactionWithPlacement({
    transaction: { operations },
    document: documentOf(...nodes),
    agentPlacement,
    callId: 'call',
    capabilities: CAPABILITIES,
  });
  if (!result.ok) throw new Error(result.message);
  // Turns the result's map from name to id around, so that created nodes are reported under the
  // agent's names. Nodes that were there before aren't in it and keep their ids.
  const names = new Map(Object.entries(result.createdNodeIds).map(([name, id]) => [id, name]));
  const boxes = getNodeBoxes(result.document.nodes);
  // Two boxes are apart when one ends before the other begins, in either direction. Touching edges
  // count as apart, and a box is not compared with itself.
  const isApart = boxes.every((a, i) =>
    boxes.every(
      (b, j) =>
        i === j || a.right <= b.left || a.left >= b.right || a.bottom <= b.top || a.top >= b.bottom,
    ),
  );
  expect(isApart, 'nothing covers anything').toBe(true);
  // Only y is rounded, so an expected x has to match exactly.
  return Object.fromEntries(
    result.document.nodes.map(({ id, x, y }) => [names.get(id) ?? id, [x, Math.round(y)]]),
  );
}

const picture = (id: string, x: number, y: number) => makeNode(id, 'Image', { x, y });
/** An image card is 365 wide and, without a picture, 274 high. */
const NEXT = 365 + 100;
/**
 * From top to top in a column this makes 322, and NEXT makes 465 from left edge to left edge.
 */
const BELOW = 274 + 48;

test('new nodes stand in a column: where asked on an empty canvas, else beside the last node', () => {
  expect(place([], [create('A', 'B')])).toEqual({ A: [5, 7], B: [5, 7 + BELOW] });
  const others = [picture('a', 0, 0), picture('b', 1000, 50)];
  // Without an anchor the last node in the list counts, here b: 1000 + 465 = 1465, at the height
  // of b.
  expect(place(others, [create('A')])).toMatchObject({ A: [1000 + NEXT, 50] });
  // The anchor cuts the list off after a, so b is no longer the newest and the new node stands
  // beside a.
  expect(place(others, [create('A')], { anchorNodeId: 'a' })).toMatchObject({ A: [NEXT, 0] });
});

// Beside a, B would reach from 322 to 596 and cover "low", which starts at 400. A alone would fit
// there, but the column is not split: both go below a, to 322 and 644.
test('a column moves as a whole to the next line where its own has no room', () => {
  const others = [picture('a', 0, 0), picture('low', NEXT, 400), picture('b', -1000, 0)];
  const placed = place(others, [create('A', 'B')], { anchorNodeId: 'a' });
  expect(placed).toMatchObject({ A: [0, BELOW], B: [0, 2 * BELOW] });
});

/** Six clips in two columns, numbered row by row. */
const film = ['a', 'b', 'c', 'd', 'e', 'f'].map((id, at) =>
  makeNode(id, 'Video', {
    x: (at % 2) * 485,
    y: Math.floor(at / 2) * 265,
    resultUrl: '/v',
    calloutCode: `${at + 1}`,
  }),
);

test('a corrected copy of a clip stands beside its original or below it, and never before it', () => {
  const correct = (nodeId: string) => {
    // The clientRef names the copy that this update adds, which is how its position can be read
    // from the result.
    const update = { target: { nodeId }, patch: { prompt: 'slower' }, clientRef: 'Slower' };
    const updates = [{ type: 'updateNodes', updates: [update] }];
    return place(film, updates, { anchorNodeId: 'f' }).Slower;
  };
  // The clip at index 4 is e, the lowest one in the left column.
  const below = Math.round(getNodeBoxes(film)[4]!.bottom) + 48;
  // To the right of b the row is free. Beside e stands f, so that copy goes below. Beside a stands
  // b, and below it c and e, so its copy ends up under the whole column. The anchor f plays no
  // part, since copies are placed by their originals.
  expect(correct('b')).toEqual([2 * 485, 0]);
  expect(correct('e')).toEqual([0, below]);
  expect(correct('a')).toEqual([0, below]);
});

test('a film goes on after its last clip, also after a correction and beside a card of the person', () => {
  // The copy comes after the six clips in the list and "added" after the copy. With the copy as
  // anchor, "added" is cut off, and the newest of the rest is f, not the copy. The new node thus
  // stands to the right of f, at its height of 530.
  const copy = makeNode('copy', 'Video', { x: 2 * 485, resultUrl: '/v', calloutCode: '2A' });
  const added = makeNode('added', 'Image', { x: 0, y: 1500, calloutCode: '7' });
  const visible = { left: 0, top: 0, right: 2000, bottom: 2000 };
  const sight = { visible, middle: { x: 1000, y: 1000 }, panelHeight: 0 };
  const placed = place([...film, copy, added], [create('A')], { anchorNodeId: 'copy', sight });
  expect(placed.A).toEqual([2 * 485, 530]);
});

test('what is connected stands beside its source, or before its target', () => {
  const others = [picture('a', 0, 0), picture('b', 3000, 0)];
  expect(place(others, [create('A'), connect(['a', 'A'])])).toMatchObject({ A: [NEXT, 0] });
  // Here the old node is the target, so the new one stands on its left: 3000 - 465 = 2535.
  expect(place(others, [create('A'), connect(['A', 'b'])])).toMatchObject({
    A: [3000 - NEXT, 0],
  });
  // B waits for the place of A, and C for that of B. The first pass can only settle A beside a,
  // and the next one settles B and C.
  const chain = place(others, [create('A', 'B', 'C'), connect(['a', 'A'], ['A', 'B'], ['B', 'C'])]);
  expect(chain).toMatchObject({ A: [NEXT, 0], B: [2 * NEXT, 0], C: [3 * NEXT, 0] });
});

test('what is made from pictures in a row stands below its own picture, in a column beside it', () => {
  // Inside this test the name stands for operations and hides the clips above.
  const film = [create('A', 'B', 'C'), connect(['a', 'A'], ['b', 'B'], ['c', 'C'])];
  const row = ['a', 'b', 'c'].map((id, at) => picture(id, at * 400, 0));
  // The pictures are 400 apart, less than the 465 that a card beside one would need. C goes below
  // its picture too, although nothing stands to the right of c.
  expect(place(row, film)).toMatchObject({ A: [0, BELOW], B: [400, BELOW], C: [800, BELOW] });
  const column = ['a', 'b', 'c'].map((id, at) => picture(id, 0, at * BELOW));
  expect(place(column, film)).toMatchObject({
    A: [NEXT, 0],
    B: [NEXT, BELOW],
    C: [NEXT, 2 * BELOW],
  });
});

test('a later connection moves only what may move', () => {
  const others = [picture('a', 0, 0), picture('b', 900, 900), picture('c', 900, 2000)];
  // Nothing is created, so movableNodeIds decides: b leaves its place for the one beside a, while
  // c is connected just the same but stays.
  const connected = place(others, [connect(['a', 'b'], ['a', 'c'])], { movableNodeIds: ['b'] });
  expect(connected).toEqual({ a: [0, 0], b: [NEXT, 0], c: [900, 2000] });
});

test('rows close up once their other ends have left the column', () => {
  // All five start in one column, with B at 7 + 644 and C at 7 + 1288. Once Aa and Bb have moved
  // to the right, B has to rise by 322 and C by 644.
  const film = [create('A', 'Aa', 'B', 'Bb', 'C'), connect(['A', 'Aa'], ['B', 'Bb'])];
  const [x, y] = [5, 7];
  expect(place([], film)).toEqual({
    A: [x, y],
    Aa: [x + NEXT, y],
    B: [x, y + BELOW],
    Bb: [x + NEXT, y + BELOW],
    C: [x, y + 2 * BELOW],
  });
});
