/*
 * Checks when fitCards makes a card narrower because its result grew taller, and when it gives the
 * width back. The outcome depends on two lists, the nodes now and the nodes before, so the cases
 * are written as steps from one list to the next. The last ones send narrow cards through
 * arranging and copying, where the reason for their width may be left behind.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { applyChanges, EMPTY_DOCUMENT } from '../document.ts';
import { remapPastedNodes } from '../files/pasted-nodes.ts';
import { fitCards } from './fit-cards.ts';
import { getNodeBoxes } from './node-size.ts';
import { boxesMeet } from './points.ts';

/**
 * The id is made from the position, so two cards at one place would count as the same node.
 * Without a result, a card of this width is 300 high.
 */
const at = (x: number, y: number) => makeNode(`${x} ${y}`, 'Image', { x, y, customWidth: 400 });
const UPRIGHT = { resultUrl: '/a', resultAspectRatio: '1/2' };
const card = at(0, 0);
const below = at(300, 368);

/** The card after a change, and the widths that it had in between. */
function follow(...states: (readonly WorkflowNode[])[]) {
  let before = [card, below] as readonly WorkflowNode[];
  return states.map((state) => {
    const width = before[0]?.fittedWidth;
    // The fitted width is carried over by hand, because the states are written without one. Each
    // result is then the list before the next state.
    before = fitCards([{ ...state[0]!, fittedWidth: width }, ...state.slice(1)], before);
    return before[0]?.fittedWidth;
  });
}

// The upright card is 400 by 800. The card below starts at 368, which leaves 320 after the gap of
// 48, so the width is 400 * 320 / 800 = 160. At 828, even the name of the lower card, 28 high,
// begins only where the picture ends.
test.each([
  ['over a card below', [below], 160],
  ['over one that will be loaded', [at(0, 800 + 28)], undefined],
  ['beside others', [at(500, 368)], undefined],
  ['on what it covers already', [at(0, 200)], undefined],
])('a card that becomes upright %s', (_, others, width) => {
  const before = [card, ...others];
  const [fitted] = fitCards([{ ...card, ...UPRIGHT }, ...others], before);
  expect(fitted).toMatchObject({ customWidth: 400 });
  expect(fitted?.fittedWidth).toBe(width);
});

test('it is as wide as before once its reason has gone', () => {
  const tall = { ...card, ...UPRIGHT };
  const lower = { ...below, y: 648 };
  // With the lower card at 648, 600 of 800 are free, which gives 300.
  expect(follow([tall, below], [tall, lower], [tall])).toEqual([160, 300, undefined]);
  expect(follow([tall, below], [{ ...tall, x: -400 }, below])).toEqual([160, undefined]);
  expect(follow([tall, below], [card, below])).toEqual([160, undefined]);
  expect(follow([tall, below], [{ ...tall, customWidth: 300 }, below])).toEqual([160, undefined]);
  // Only 152 would be left here, which asks for 76, but a card that has not grown again gets no
  // narrower than it was.
  expect(follow([tall, below], [tall, { ...below, y: 200 }])).toEqual([160, 160]);
});

test('a card that gets its result back by undo still covers nothing', () => {
  const tall = { ...card, ...UPRIGHT };
  const narrow = { ...tall, fittedWidth: 160 };
  // The card is not taller than before, so the width has to come from the earlier node.
  expect(fitCards([tall, below], [narrow, below])[0]?.fittedWidth).toBe(160);
});

test('narrow cards keep their order in a row', () => {
  const narrow = [at(0, 0), at(424, 0)].map((node) => ({ ...node, ...UPRIGHT, fittedWidth: 160 }));
  const nodes = [...narrow, at(0, 368), at(424, 368)];
  const ids = nodes.map(({ id }) => id);
  const arranged = applyChanges({ ...EMPTY_DOCUMENT, nodes }, [
    { kind: 'arrange', ids, alignment: 'row' },
  ]);
  expect(arranged.nodes.toSorted((a, b) => a.x - b.x).map(({ id }) => id)).toEqual(ids);
});

test('a copy is as narrow as the card only with what lies below it', () => {
  const narrow = { ...card, ...UPRIGHT, fittedWidth: 160 };
  const widths = (...nodes: WorkflowNode[]) =>
    remapPastedNodes(nodes).map(({ fittedWidth }) => fittedWidth);
  // The copied card stays narrow only if the card that it makes room for is copied, too.
  expect(widths(narrow, below)).toEqual([160, undefined]);
  expect(widths(narrow)).toEqual([undefined]);
});

test.each(['grid', 'row'] as const)(
  'narrow cards in a %s have room for their whole size',
  (alignment) => {
    // At 160 wide they stand 20 apart, but at their whole width of 400 they would overlap.
    const narrow = [0, 180, 360, 540].map((x) => ({ ...at(x, 0), ...UPRIGHT, fittedWidth: 160 }));
    const nodes = [...narrow, below];
    const ids = narrow.map(({ id }) => id);
    const arranged = applyChanges({ ...EMPTY_DOCUMENT, nodes }, [
      { kind: 'arrange', ids, alignment },
    ]);
    const boxes = getNodeBoxes(fitCards(arranged.nodes, nodes));
    expect(boxes.slice(0, 4).map(({ left, right }) => right - left)).toEqual([400, 400, 400, 400]);
    // The card below is not arranged, but it is among these boxes and must stay uncovered as well.
    expect(
      boxes.filter((box) => boxes.some((other) => other !== box && boxesMeet(box, other))),
    ).toEqual([]);
  },
);
