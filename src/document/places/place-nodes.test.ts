/*
 * Pins down where new cards end up, by exact coordinates, for the different ways of adding them:
 * nearby, under the pointer, in sight, after a card, made from a card, or as its input. The cases
 * set up cards that are taken, call one placing function and compare upper left corners. Most
 * expected numbers follow from a card of 400 by 300 and the gap of 48, so a change to either
 * shifts them.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { getNodeHeight } from './node-size.ts';
import {
  placeAfter,
  placeAtPoint,
  placeInputs,
  placeInSight,
  placeMadeFrom,
  placeNearby,
} from './place-nodes.ts';

/** A card 400 wide and 300 high. The gap around cards is 48. */
const at = (x: number, y: number, fields: Partial<WorkflowNode> = {}) =>
  makeNode(`${x} ${y}`, 'Image', { x, y, customWidth: 400, ...fields });
const placesOf = (nodes: readonly WorkflowNode[]) => nodes.map(({ x, y }) => [x, y]);

// The card starts at 0, 0 and takes the nearest room. A neighbour at 402 leaves only 2 between
// them, so the card goes back to 402 - 48 - 400 = -46. On the slant it has to clear a right edge
// at 100 and an upper edge at 250, which gives 100 + 48 = 148 and 250 - 48 - 300 = -98. Cards of a
// foreign group block the whole frame around them, including the empty middle.
test.each([
  ['free', [at(-500, 0), at(0, 400)], [0, 0]],
  ['taken', [at(0, 0)], [0, 348]],
  ['free, though a neighbour all but touches it', [at(402, 0)], [-46, 0]],
  ['beside a long column', [at(-300, -300), at(-300, 0), at(-300, 300)], [148, 0]],
  ['on a row', [at(-400, -250), at(50, -250)], [0, 98]],
  ['within reach only on a slant', [at(-300, -350), at(-300, -20), at(140, 250)], [148, -98]],
  [
    'in a group, though between its cards',
    [at(-600, 0, { groupId: 'g' }), at(600, 0, { groupId: 'g' })],
    [0, -373],
  ],
])('what keeps off other cards, a place that is %s', (_what, others, place) => {
  expect(placesOf(placeNearby([at(0, 0)], others))).toEqual([place]);
});

// Room is sought for the one box around both cards, from 0 to 1400. The card at 500 touches
// neither of them but lies within that box, so both move down by 300 + 48.
test('several move together, and keep off also with what lies between them', () => {
  const moved = placeNearby([at(0, 0), at(1000, 0)], [at(500, 0)]);
  expect(placesOf(moved)).toEqual([
    [0, 348],
    [1000, 348],
  ]);
});

// An empty card also claims the room below it that its result will need. Sideways only the width
// counts, 300 + 48 = 348, while a card below has to clear the grown height.
test('pictures that will be taller than their empty cards leave each other room', () => {
  const empty = (id: string) => makeNode(id, 'Image', { customWidth: 300, aspectRatio: '9:16' });
  const first = empty('first');
  const grown = getNodeHeight({ ...first, status: 'loading' });
  expect(placeNearby([empty('second')], [first])[0]?.x).toBe(348);
  expect(placeNearby([{ ...empty('second'), y: 400 }], [first])[0]?.y).toBeGreaterThan(grown);
});

test('a card leaves room for what its model makes, though that is taller than the shape asked for', () => {
  const portrait = makeNode('portrait', 'Image', {
    customWidth: 300,
    aspectRatio: '3:4',
    imageModel: 'morlavex-nano-banana-2',
  });
  // This is about 428.6, while 3:4 alone would give 400. A card at 440 would be far enough from
  // 400, but is too close to 428.6 and has to move.
  const made = (300 * 1280) / 896;
  expect(placeNearby([at(0, 440)], [portrait])[0]?.y).toBeGreaterThan(made + 20);
});

test('a text that is still awaited leaves room for the taller card in which it is read', () => {
  const awaited = makeNode('awaited', 'Text', { status: 'loading' });
  const read = getNodeHeight({ ...awaited, status: 'idle' });
  expect(read).toBeGreaterThan(getNodeHeight(awaited));
  // The card starts 10 above the lower edge that the text will have once it is read, so it can't
  // stay there.
  expect(placeNearby([at(0, read - 10)], [awaited])[0]?.y).toBeGreaterThan(read);
});

// With the pointer at 200, 150, the card may shift by up to its own size around it. The hole is
// 430 wide, too narrow for gaps of 48, so the second try with 12 applies: 395 - 12 - 400 = -17.
// Where neither try finds room, the card may cover others and only steps on by 20 until it is at
// least 20 from each corner. Beside 3, -2 one step is enough, since 20 and -2 are 22 apart.
test.each([
  ['free', [at(500, 0)], [0, 0]],
  ['a little too near to a neighbour', [at(350, 0)], [-98, 0]],
  ['taken', [at(100, 20)], [0, 0]],
  ['that of another card', [at(0, 0), at(20, 20)], [40, 40]],
  ['all but that of another card', [at(3, -2)], [20, 20]],
  ['a hole in a row of photos, hardly wider than the card', [at(-435, 0), at(395, 0)], [-17, 0]],
])(
  'where somebody points, a card stays under the pointer: a place that is %s',
  (_, others, place) => {
    expect(placesOf(placeAtPoint([at(0, 0)], others, { x: 200, y: 150 }))).toEqual([place]);
  },
);

// The room kept for the result is still empty. If it counted as part of the card, the card could
// move up until the pointer was over nothing.
test('a card that makes way stays under the pointer itself, not only with the room for its result', () => {
  const upright = makeNode('upright', 'Image', { customWidth: 300, aspectRatio: '9:16' });
  const pointer = { x: 150, y: 100 };
  const [card] = placeAtPoint([upright], [at(0, 400)], pointer);
  expect(card!.y + getNodeHeight(card!)).toBeGreaterThanOrEqual(pointer.y);
});

const visible = { left: -600, top: -500, right: 1000, bottom: 800 };
const filled = (y: number, height: number, width = 1600) =>
  at(-600, y, { customWidth: width, resultUrl: '/a', resultAspectRatio: `${width}/${height}` });
// The card is first centred on the middle, at 0, 0. With the panel it needs 500 in height, so
// above the card at 348 it starts at 348 - 48 - 500 = -200. The two filled bands leave 396 between
// them, just 300 with a gap on either side, so the panel is given up. In the last case the view is
// full, and the card goes below it at 800 + 48.
test.each([
  ['with its panel', [at(0, 348)], [0, -200]],
  ['if need be without its panel', [filled(-500, 452), filled(348, 452)], [0, 0]],
  ['or else out of sight', [filled(-500, 1300)], [0, 848]],
])('what belongs to no other card goes where it is seen, %s', (_, others, place) => {
  const middle = { x: 200, y: 150 };
  const placed = placeInSight([at(50, 60)], others, { visible, middle, panelHeight: 200 });
  expect(placesOf(placed)).toEqual([place]);
});

// The column is 1692 high and the view 1300. Centred, it would begin at -696, with its first card
// out of sight.
test('a column that is taller than the view begins at its upper edge', () => {
  const column = [0, 348, 696, 1044, 1392].map((y) => at(0, y));
  const sight = { visible, middle: { x: 200, y: 150 }, panelHeight: 0 };
  expect(placesOf(placeInSight(column, [], sight))[0]).toEqual([0, visible.top]);
});

// The line goes on at the right edge plus 48 if the card still ends within 1000. From x = 0 it
// would end at 1296, so it wraps to 348. Where the room below is blocked until far out of sight,
// the line goes on after all, since its 1296 fit into a view 1600 wide. In the last case the card
// at -896 has its middle outside the view, so the new line starts under the one at -448.
test.each([
  ['right of the last one', -600, [], [296, 0]],
  ['below the first one, where the next card ends the line', -600, [at(400, 0)], [-600, 348]],
  ['below the first one, where the window ends the line', 0, [], [0, 348]],
  [
    'below the tallest of its row, also if that is the next card',
    -600,
    [at(300, 0, { resultUrl: '/a', resultAspectRatio: '1/1' })],
    [-600, 448],
  ],
  ['right of there, where another card is below', 0, [at(-100, 400)], [348, 348]],
  [
    'past the window, where there is no room below for long',
    0,
    [filled(348, 2000, 4000)],
    [896, 0],
  ],
  ['below the first one in sight', 0, [at(-896, 0), at(-448, 0)], [-448, 348]],
])('what belongs together goes on %s', (_, x, others, place) => {
  const series = [at(x, 0), at(x + 448, 0)];
  const placed = placeAfter([at(5, 5)], [...series, ...others], series[1]!, { visible });
  expect(placesOf(placed)).toEqual([place]);
});

// The first card is passed as the last one, yet the whole group counts: its cards end at 248, the
// frame adds 25 and the gap 48.
test('after a card in a group, the next one stands right of its frame, on the same line', () => {
  const group = [at(-600, 0), at(-152, 0)].map((card) => ({ ...card, groupId: 'g' }));
  const placed = placeAfter([at(5, 5)], group, group[0]!, { visible });
  expect(placesOf(placed)).toEqual([[321, 0]]);
});

/**
 * The ids that `at` gives are the coordinates, so the parent '0 0' is the card at 0, 0.
 */
const made = (x: number, y: number, ...parentIds: string[]) => at(x, y, { parentIds });
// The new card asks for 500, 0. A card at 424 blocks that place, and the search for other room
// never goes left of the source. The result at y = 3000 is too far away to count as near, so it is
// not followed while the place beside the source is free.
test.each([
  ['beside it', [], [500, 0]],
  ['after what was made from it before', [made(500, 0, '0 0'), made(948, 0, '0 0')], [500, 348]],
  ['below it, if it stands in a row', [at(424, 0)], [0, 348]],
  ['above it, if that is the nearest room', [at(424, 0), at(0, 348)], [0, -348]],
  ['beside it, if the last one was taken elsewhere', [made(500, 3000, '0 0')], [500, 0]],
])('what is made from a card stands %s', (_, others, place) => {
  const source = at(0, 0);
  const placed = placeMadeFrom(source, [made(500, 0, '0 0')], [source, ...others], visible);
  expect(placesOf(placed)).toEqual([place]);
});

// Beside the last card there is free room, but its results still follow those of the card before
// it. Each round passes on the earlier results, which this depends on.
test('what is made from each card of a row stands below its own, also at the end of the row', () => {
  const row = [at(0, 0), at(424, 0), at(848, 0)];
  const results: WorkflowNode[] = [];
  for (const source of row) {
    const two = [made(source.x + 500, 0, source.id), made(source.x + 500, 348, source.id)];
    results.push(...placeMadeFrom(source, two, [...row, ...results]));
  }
  expect(placesOf(results)).toEqual(row.flatMap(({ x }) => [348, 696].map((y) => [x, y])));
});

// Results 500 wide outgrow the row, so each starts at the end of the one before plus half a gap:
// 500 + 24 = 524, then 1024 + 24 = 1048.
test('what is made from the cards of a row stands in their order, though it is wider', () => {
  const row = [at(0, 0), at(424, 0), at(848, 0)];
  const results: WorkflowNode[] = [];
  for (const { x, id } of row) {
    const wide = { ...made(x + 500, 0, id), customWidth: 500 };
    results.push(...placeMadeFrom(at(x, 0), [wide], [...row, ...results]));
  }
  expect(placesOf(results)).toEqual([0, 524, 1048].map((x) => [x, 348]));
});

// The card lists no parents here, so this is a plain search for the nearest room: 348 up is closer
// than 696 down.
test('an input whose place is taken stands in the nearest room, above it too', () => {
  const card = at(0, 0);
  const others = [card, at(-500, 0), at(-500, 348)];
  expect(placesOf(placeInputs(card, [at(-500, 0)], others))).toEqual([[-500, -348]]);
});

// In the first call the existing input is not among the others, so the free places are kept. In
// the second it is, and the column goes on below it at 300 + 48.
test('inputs stand in a column, in their order', () => {
  const first = at(-500, 0);
  const card = at(0, 0, { parentIds: [first.id] });
  const column = [at(-500, 0), at(-500, 348)];
  expect(placesOf(placeInputs(card, column, [card]))).toEqual(placesOf(column));
  expect(placesOf(placeInputs(card, column, [card, first]))).toEqual([
    [-500, 348],
    [-500, 696],
  ]);
});
