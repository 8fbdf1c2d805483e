/*
 * Checks that images can be combined into one stack node, leafed through and split again without
 * losing pictures, codes or connections. The helpers pass a document from step to step: `combine`
 * and `split` compute changes and apply them, while `show` switches the picture directly on the
 * node list. Several tests start from `connected` and compare the document after a round trip with
 * the one before it.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { combineNodes, splitNode } from '../changes/stack-changes.ts';
import { applyChanges, type CanvasDocument, EMPTY_DOCUMENT } from '../document.ts';
import { getImageStackItems, switchImageStackIndex } from './image-stacks.ts';

const picture = (id: string, calloutCode: string, fields: Partial<WorkflowNode> = {}) =>
  makeNode(id, 'Image', {
    calloutCode,
    title: `Picture ${id}`,
    status: 'success',
    resultUrl: `/library/${id}.png`,
    ...fields,
  });

const open = (...nodes: WorkflowNode[]) =>
  applyChanges(EMPTY_DOCUMENT, [{ kind: 'replace', nodes }]);

/**
 * If the nodes can't be combined, the document comes back unchanged, so a refusal appears as a
 * failed expectation and not as an exception.
 */
function combine(document: CanvasDocument, ...ids: string[]) {
  const combined = combineNodes(ids, document.nodes);
  return combined ? applyChanges(document, combined.changes) : document;
}

function split(document: CanvasDocument, id: string) {
  const parts = splitNode(id, document);
  return parts ? applyChanges(document, parts.changes) : document;
}

const show = (document: CanvasDocument, id: string, index: number): CanvasDocument => ({
  ...document,
  nodes: switchImageStackIndex(document.nodes, id, index),
});

const nodeOf = ({ nodes }: CanvasDocument, id: string) => nodes.find((node) => node.id === id);
/**
 * Splitting clears `groupId` and puts the parts where the stack was, in the order of their codes.
 * Therefore places and groups are left out, and the nodes are sorted by id before they are
 * compared.
 */
const withoutPlaces = ({ nodes }: CanvasDocument) =>
  nodes
    .map(({ x, y, groupId, ...node }) => JSON.parse(JSON.stringify(node)))
    .sort((a, b) => a.id.localeCompare(b.id));

/** Three images, one of them with several pictures, that feed a clip and each other. */
const connected = () =>
  open(
    makeNode('text', 'Text', { calloutCode: '1' }),
    picture('a', '10', { parentIds: ['text'] }),
    picture('b', '2', {
      resultUrls: ['/library/b.png', '/library/b2.png'],
      carouselIndex: 1,
      resultAspectRatios: ['1/1', '16/9'],
    }),
    picture('c', '2A', { parentIds: ['b', 'a'], customWidth: 500 }),
    makeNode('clip', 'Video', {
      calloutCode: '11',
      parentIds: ['text', 'a', 'c'],
      frameInputs: [
        { nodeId: 'a', order: 'start' },
        { nodeId: 'c', order: 'end' },
      ],
    }),
  );

test('pictures are stacked in the order of their codes, under the first one', () => {
  // The codes 2, 2A and 10 give the order b, c, a, whatever the order of selection; sorted as
  // plain text, 10 would come first. The stack keeps the id of b and takes its shown picture, b2,
  // not its first one.
  const stacked = combine(connected(), 'a', 'b', 'c');
  expect(stacked.nodes.map(({ id }) => id)).toEqual(['text', 'b', 'clip']);
  expect(nodeOf(stacked, 'b')).toMatchObject({
    calloutCode: '2',
    parentIds: [],
    carouselIndex: 0,
    resultUrls: ['/library/b2.png', '/library/c.png', '/library/a.png'],
  });
  // The clip used a and c, but the stack now shows b, which didn't feed it. Both inputs and their
  // frames therefore disappear until one of those pictures is shown.
  expect(nodeOf(stacked, 'clip')).toMatchObject({ parentIds: ['text'], frameInputs: [] });
});

// Each case is the list of indexes shown before the split. The 7 lies beyond the three pictures,
// so it also covers the clamping of the index.
test.each([[[]], [[1]], [[2, 0]], [[1, 2, 1, 7]]])(
  'split after %o was shown, a stack gives back exactly what it was made of',
  (shown) => {
    const before = connected();
    const stacked = shown.reduce(
      (document, index) => show(document, 'b', index),
      combine(before, 'c', 'a', 'b'),
    );
    expect(withoutPlaces(split(stacked, 'b'))).toEqual(withoutPlaces(before));
  },
);

// Both stacks have the id b, since b has the lowest code each time. The first split thus returns
// the inner stack under that id, and the second one takes it apart.
test('a stack inside a stack comes back as it was', () => {
  const inner = combine(connected(), 'a', 'b');
  const outer = combine(inner, 'b', 'c');
  expect(withoutPlaces(split(outer, 'b'))).toEqual(withoutPlaces(inner));
  expect(withoutPlaces(split(split(outer, 'b'), 'b'))).toEqual(withoutPlaces(connected()));
});

test('what uses the stack uses the picture that was shown', () => {
  // Index 2 is picture a, so the stack takes over its input `text` and its place as the start
  // frame of the clip.
  let stacked = show(combine(connected(), 'a', 'b', 'c'), 'b', 2);
  expect(nodeOf(stacked, 'b')?.parentIds).toEqual(['text']);
  expect(nodeOf(stacked, 'clip')).toMatchObject({
    parentIds: ['text', 'b'],
    frameInputs: [{ nodeId: 'b', order: 'start' }],
  });
  stacked = applyChanges(stacked, [
    { kind: 'add', nodes: [makeNode('new', 'Image', { parentIds: ['b'] })] },
  ]);
  // Showing picture 0 records the new connection under a and removes it from the node. The split
  // then finds it in that record and connects the node to a itself.
  expect(nodeOf(show(stacked, 'b', 0), 'new')?.parentIds).toEqual([]);
  expect(nodeOf(split(show(stacked, 'b', 0), 'b'), 'new')?.parentIds).toEqual(['a']);
});

test('pictures that were made in a stack become nodes of their own', () => {
  const stacked = combine(connected(), 'a', 'b', 'c');
  // The stack has records for three pictures only. The two added here have none, so they need new
  // ids and codes: 2A belongs to c, which leaves 2B and 2C.
  const urls = [...(nodeOf(stacked, 'b')?.resultUrls ?? []), '/library/d.png', '/library/e.png'];
  const parts = split(
    applyChanges(stacked, [
      { kind: 'patch', id: 'b', patch: { resultUrls: urls, carouselIndex: 3 } },
    ]),
    'b',
  ).nodes;
  expect(parts).toHaveLength(7);
  expect(new Set(parts.map(({ id }) => id)).size).toBe(7);
  expect(parts.map(({ calloutCode }) => calloutCode).sort()).toEqual(
    ['1', '10', '11', '2', '2A', '2B', '2C'].sort(),
  );
});

test.each([
  { kind: 'patch', id: 'b', patch: { carouselIndex: 1 } },
  { kind: 'patch-each', patches: [{ id: 'b', carouselIndex: 1 }] },
] as const)('a $kind to another picture leaves the one before its connections', (change) => {
  // The new node is connected while picture 0 is shown. Its connection has to be written into that
  // picture's record before the index moves to 1, or a later split couldn't restore it.
  const stacked = applyChanges(combine(connected(), 'a', 'b', 'c'), [
    { kind: 'add', nodes: [makeNode('new', 'Image', { parentIds: ['b'] })] },
    change,
  ]);
  expect(nodeOf(stacked, 'b')?.imageArrayConnections?.[0]?.children).toContainEqual(
    expect.objectContaining({ nodeId: 'new' }),
  );
});

test('a part of a stack says nothing of the pictures that did not come', () => {
  const stack = picture('a', '1', {
    resultUrls: ['/library/a.png', '/library/a2.png'],
    errorMessage: '2 of 4 pictures are missing.',
    generationErrorDetails: { providerId: 'fal' },
  });
  // This node was never combined, so its parts are built from the node itself. The message about
  // the whole order must not be copied to them.
  const { nodes } = split(open(stack), 'a');
  expect(nodes.map(({ status, errorMessage }) => [status, errorMessage])).toEqual([
    ['success', undefined],
    ['success', undefined],
  ]);
});

test('several results of one run split around the one that is shown', () => {
  const resultUrls = ['/1.png', '/2.png', '/3.png'];
  const document = open(
    picture('a', '4', { resultUrls, carouselIndex: 2, variationCount: 4 }),
    makeNode('user', 'Image', { parentIds: ['a'], calloutCode: '5' }),
  );
  // Without recorded connections, the shown picture keeps the id and code of the node, and the
  // others get 4A and 4B. The user of a therefore stays connected without any change.
  const { nodes } = split(document, 'a');
  expect(nodes.map(({ calloutCode }) => calloutCode)).toEqual(['4A', '4B', '4', '5']);
  expect(nodes[2]).toMatchObject({ id: 'a', resultUrl: '/3.png', resultUrls: undefined });
  expect(nodes[3]?.parentIds).toEqual(['a']);
  // Generated again, each makes one picture.
  expect(nodes.map(({ variationCount }) => variationCount)).toEqual([1, 1, 1, undefined]);
});

test('a few successful variations count before the results; one does not', () => {
  const [success, failed] = [
    (url: string) => ({ status: 'success', url }) as const,
    'failed',
  ] as const;
  const resultUrls = ['/1.png', '/2.png', '/3.png'];
  const itemsOf = (imageVariations: WorkflowNode['imageVariations']) =>
    getImageStackItems(picture('a', '1', { resultUrls, imageVariations })).map(
      ({ url, sourceIndex }) => [url, sourceIndex],
    );
  // A single successful variation is not enough to replace the list of results, so the three
  // `resultUrls` count.
  expect(itemsOf([success('/x.png')])).toHaveLength(3);
  // The index refers to the full list of variations, so the failed one at 0 still takes up a
  // place.
  expect(itemsOf([{ status: failed }, success('/x.png'), success('/y.png')])).toEqual([
    ['/x.png', 1],
    ['/y.png', 2],
  ]);
  expect(getImageStackItems(makeNode('t', 'Text'))).toEqual([]);
});
