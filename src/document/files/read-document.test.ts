/*
 * Checks that a stored canvas, node or draft comes back with values that fit the types, whatever
 * stands in it. Single nodes go through readNode, mostly as FULL_NODE with one field swapped, so a
 * failure points at that field. Whole canvases go through readDocument, which also renews repeated
 * ids, cuts circles between parents, releases stills from their videos and fills in callout codes.
 */
import { expect, test } from 'vitest';
import { getOrderOptions } from '../../../shared/models/orders.ts';
import { IMAGE_MODELS, VIDEO_MODELS } from '../../../shared/providers.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { FULL_NODE, NONSENSE, nonsense } from '../../../tests/fixtures/nonsense.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { triedValues } from '../../../tests/kit/tried-values.ts';
import { readDocument, readDraft } from './read-document.ts';
import { readNode } from './read-node.ts';

const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : typeof value);
/** These fields may hold any object. */
const FREE = ['referenceSpec', 'referenceVersion'];

// No rule knows hologram, so readNode hands it on unchanged instead of dropping it.
test('a sound node comes back as it was, with what only a later version knows', () => {
  const later = { ...FULL_NODE, hologram: { depth: 3 } };
  expect(readNode(later)).toEqual(later);
});

test('whatever can be chosen for a model comes back from the file', () => {
  for (const [type, models] of [
    ['Image', IMAGE_MODELS],
    ['Video', VIDEO_MODELS],
  ] as const) {
    for (const { id: modelId } of models) {
      for (const [name, choices] of Object.entries(getOrderOptions({ type, modelId }))) {
        for (const value of triedValues(choices)) {
          // A rule that is narrower than what a model offers would lose the choice on reading. The
          // model's id is the message that tells which case failed.
          expect(readNode({ ...FULL_NODE, [name]: value }), modelId).toMatchObject({
            [name]: value,
          });
        }
      }
    }
  }
});

test.each(Object.keys(FULL_NODE).filter((field) => !FREE.includes(field)))(
  'nonsense as %s is mended or left out',
  (field) => {
    const sound = FULL_NODE[field as keyof typeof FULL_NODE];
    for (const value of NONSENSE) {
      const read = readNode({ ...FULL_NODE, [field]: value });
      // The type is the one field without a fallback, so a bad one refuses the whole node. Other
      // fields are dropped or get a default of the same kind, such as 0 for x.
      if (field === 'type') expect(read).toBeUndefined();
      else expect(['undefined', kindOf(sound)]).toContain(kindOf(read?.[field as 'title']));
      const items = Array.isArray(sound) && sound.length > 0 ? [read?.[field as 'parentIds']] : [];
      for (const item of items.flat(2)) {
        expect(['undefined', kindOf((sound as unknown[])[0])]).toContain(kindOf(item));
      }
      const text = JSON.stringify(read?.[field as 'title']) ?? '';
      if (/Url|lastFrame/.test(field)) expect(text).not.toMatch(/file:|"\/\//);
    }
  },
);

test.each(['library', 'app://library', '/assets'])(
  'a picture that an older project names by %s is sent like every other',
  (folder) => {
    // The address is rewritten before its beginning is checked. In the other order,
    // library/images/a.png would fail the check and the picture would be lost.
    const node = readNode({ ...FULL_NODE, resultUrl: `${folder}/images/a.png` });
    expect(node?.resultUrl).toBe('/library/images/a.png');
  },
);

test('one bad picture takes no good one with it, and nothing that belongs to another', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((name) => `/library/images/${name}.png`);
  // Entries 1 and 2 of resultUrls are unreadable, so entries 1 and 2 of the lists beside it go
  // too, 2/1 and 3/1 among them. Of the three entries before index 3 one stays, so the index
  // becomes 1 and still points at b. It is recounted only while imageVariations is no list.
  const node = readNode({
    ...FULL_NODE,
    imageVariations: undefined,
    carouselIndex: 3,
    resultUrl: 'file:///a.png',
    resultUrls: [a, 'file:///a.png', 7, b, c],
    resultAspectRatios: ['1/1', '2/1', '3/1', '4/1', '1/1000'],
    carouselSettings: [{ prompt: 'a' }, null, null, { prompt: 'b' }, 7],
  });
  // The ratio 1/1000 is below the limit of 0.01 and the last settings are no object, but their
  // picture c is good. Both are replaced in place, so that the lists stay equally long.
  expect(node).toMatchObject({
    resultUrl: a,
    resultUrls: [a, b, c],
    carouselIndex: 1,
    resultAspectRatios: ['1/1', '4/1', '16/9'],
    carouselSettings: [{ prompt: 'a' }, { prompt: 'b' }, {}],
  });
});

test('every node of a canvas is there, and each can be told from the others', () => {
  const nodes = [...nonsense(), makeNode('twin'), makeNode('twin'), null, 7];
  const read = readDocument({ nodes }).nodes;
  expect(read).toHaveLength(nodes.length - 2);
  expect(new Set(read.map(({ id }) => id)).size).toBe(read.length);
  expect(new Set(read.map(({ calloutCode }) => calloutCode)).has(undefined)).toBe(false);
});

test('a node that feeds itself, alone or through others, can be made again', () => {
  // From a through c to b, the link from b back to a closes a circle and is cut, as is the direct
  // one from c to a. The node self loses only its link to itself.
  const feeds = {
    a: ['text', 'c'],
    b: ['text', 'a'],
    c: ['b', 'a'],
    text: [],
    self: ['self', 'b'],
  };
  const nodes = Object.entries(feeds).map(([id, parentIds]) =>
    makeNode(id, 'Image', { parentIds }),
  );
  const read = readDocument({ nodes }).nodes.map(({ id, parentIds }) => [id, parentIds]);
  expect(Object.fromEntries(read)).toEqual({ ...feeds, b: ['text'], c: ['b'], self: ['b'] });
  // Each node names the next one as its parent. A walk that called itself once for each link could
  // exhaust the call stack at this depth.
  const chain = Array.from({ length: 20_000 }, (_, index) =>
    makeNode(`${index}`, 'Image', { parentIds: [`${index + 1}`] }),
  );
  expect(readDocument({ nodes: chain }).nodes.every(({ parentIds }) => parentIds[0])).toBe(true);
});

test.each(NONSENSE)('a canvas opens with %j in every place', (value) => {
  const nodes = [
    makeNode('a', 'Image', { groupId: 'g' }),
    makeNode('b', 'Image', { groupId: 'g' }),
  ];
  const groups = [
    value,
    { id: value },
    { id: 'g', nodeIds: value, label: value, alignment: value, blueprintId: value },
  ];
  const place = { x: value, y: value, zoom: value };
  for (const stored of [
    { title: value, nodes, groups, viewport: place, nextCalloutNumber: value },
    { nodes, groups: value, viewport: value, nextCalloutNumber: 5, calloutSuffixCursor: value },
    { nodes, nextCalloutNumber: 5, calloutSuffixCursor: { 1: value } },
    { nodes: value },
  ]) {
    const { title, viewport, callouts, groups: kept } = readDocument(stored);
    expect([typeof title, title.length > 0, title.length <= 10_000]).toEqual([
      'string',
      true,
      true,
    ]);
    expect(Object.values(viewport).every(Number.isFinite) && viewport.zoom >= 0.1).toBe(true);
    expect(Number.isSafeInteger(callouts.nextCalloutNumber)).toBe(true);
    for (const { label, alignment } of kept) {
      expect([typeof label, alignment]).toEqual(['string', 'grid']);
    }
  }
  const draft = readDraft({ nodes: value, order: value } as never);
  expect([Array.isArray(draft.nodes), kindOf(draft.order ?? [])]).toEqual([true, 'list']);
});

const moment = {
  selectedVideoFrameUrl: '/library/two.png',
  selectedVideoFrameTime: 2,
  selectedVideoFrameSourceNodeId: 'clip',
};
const released = { status: 'success', resultUrl: '/library/two.png' } as const;
const providerGeneration = { providerId: 'fal', modelId: 'flux' };
const made = { providerGeneration, resultGenerations: [] };

test.each<[string, Partial<WorkflowNode>, Partial<WorkflowNode>]>([
  ['whose clip was deleted', { selectedVideoFrameSourceNodeId: undefined }, released],
  ['whose clip was disconnected', {}, released],
  ['that never got its picture', { selectedVideoFrameUrl: undefined }, {}],
  [
    'that was generated when its clip was gone',
    { status: 'success', resultUrl: '/library/fox.png', ...made },
    { ...released, resultUrl: '/library/fox.png', ...made },
  ],
])('a project is mended that holds a still %s', (_what, fields, mended) => {
  // The still is the only node, so its source clip isn't on the canvas. In the last case the
  // card's own result, fox.png, wins over the frame.
  const { nodes } = readDocument({ nodes: [makeNode('still', 'Image', { ...moment, ...fields })] });
  // The whole node is compared, so a moment field that stayed behind would fail the test. Without
  // stored numbers the first code is 1.
  const kept = makeNode('still', 'Image', { calloutCode: '1', ...mended });
  expect(JSON.parse(JSON.stringify(nodes))).toEqual([kept]);
});
