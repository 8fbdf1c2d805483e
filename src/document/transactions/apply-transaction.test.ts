/*
 * Runs lists of agent operations against a small document and checks what comes back: either a
 * refusal with an error code, or a new document with the ids of the created nodes. The builders at
 * the top make plain operation objects, and most tests share one canvas whose connections decide
 * which operations are legal. The shared canvas must stay unchanged, since later tests compare
 * with its very objects. The refusals come first, then creating, updating, copying, deleting and
 * queueing.
 */
import { expect, test } from 'vitest';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { resetSessionModelMemory } from '../../models/model-memory.ts';
import { rememberNodeModelSettings } from '../../models/model-settings.ts';
import { indexNodes } from '../node-index.ts';
import { apply, CAPABILITIES, documentOf, MOTION_CONTROL } from './testing.ts';

const position = { x: 10, y: 20 };
/**
 * The entry is spread last, so it can replace any default. Two entries that both keep the name
 * `new` clash within one transaction.
 */
const create = (...nodes: object[]) => ({
  type: 'createNodes',
  nodes: nodes.map((node) => ({ clientRef: 'new', type: 'Image', position, ...node })),
});
/**
 * `more` lands beside the patch, not in it: that is where `nodeType` and `resultHandling` belong.
 */
const update = (nodeId: string, patch: object, more: object = {}) => ({
  type: 'updateNodes',
  updates: [{ target: { nodeId }, patch, ...more }],
});
/**
 * Goes by node id, so both ends must already be on the canvas. Nodes created in the same
 * transaction are connected by `clientRef` instead.
 */
const connect = (source: string, target: string) => ({
  type: 'connectNodes',
  connections: [{ source: { nodeId: source }, target: { nodeId: target } }],
});
/**
 * Taking a frame makes the target depend on the clip, so the rules for connections apply. `fed` is
 * made from `image`, and a frame of `fed` in `image` would therefore close a circle.
 */
const frame = (target: string, sourceVideo: string) => ({
  type: 'mediaOperations',
  operations: [
    {
      kind: 'setSelectedVideoFrame',
      target: { nodeId: target },
      sourceVideo: { nodeId: sourceVideo },
      timeSeconds: 2,
    },
  ],
});
/**
 * The two refused ranges fail at different stages: 5 to 5 has a valid form and fails for its
 * order, while 0 to 0 is already refused by the schema.
 */
const trim = (startSeconds: number, endSeconds: number) => ({
  type: 'mediaOperations',
  operations: [{ kind: 'setVideoTrimRange', target: { nodeId: 'trim' }, startSeconds, endSeconds }],
});

/**
 * A finished result. It decides whether new words go into the node itself or into a copy.
 */
const made = { status: 'success', resultUrl: '/library/videos/a.mp4' } as const;
/**
 * The connections are `image` to `child` and `fed`, and `clip` to `trim` and `still`. The refused
 * circles rely on the first two, and the conflict over a second clip relies on `still` having its
 * frame from `clip`. `text` has to stay first, because a later test compares with `nodes[0]`.
 */
const canvas = documentOf(
  makeNode('text', 'Text', { prompt: 'Mist' }),
  makeNode('image', 'Image', { imageModel: 'rich', aspectRatio: '16:9', resolution: '2K' }),
  makeNode('child', 'Image', { imageModel: 'rich', parentIds: ['image'] }),
  makeNode('clip', 'Video', { videoModel: 'film', prompt: 'Rain', calloutCode: '3', ...made }),
  makeNode('trim', 'Video Trim', { parentIds: ['clip'] }),
  makeNode('link', 'Link'),
  makeNode('look', 'Style'),
  makeNode('still', 'Image', {
    parentIds: ['clip'],
    selectedVideoFrameSourceNodeId: 'clip',
    selectedVideoFrameTime: 0,
  }),
  makeNode('fed', 'Video', { parentIds: ['image'], videoModel: 'film' }),
);
/**
 * A result without a document gives an empty index, so a lookup yields undefined and the
 * expectation fails instead of the helper.
 */
const nodesOf = ({ document }: ReturnType<typeof apply>) => indexNodes(document?.nodes ?? []);

// Each row has a name, the operations and the part of the refusal that matters. What a row leaves
// out isn't checked: the one with the unknown image model, for example, asserts only the message.
test.each([
  ['no operation', [], { errorCode: 'schemaInvalid' }],
  [
    'a node without an address',
    [{ type: 'deleteNodes', targets: [{}] }],
    { errorCode: 'schemaInvalid', message: 'nodeId or clientRef is required' },
  ],
  [
    'a type that no agent makes',
    [create({ type: 'Audio' })],
    { errorCode: 'schemaInvalid', message: expect.stringContaining('operations.0.nodes.0.type') },
  ],
  [
    'a name that is taken',
    [create({}), create({})],
    { errorCode: 'clientRefDuplicate', operationIndex: 1, message: 'Duplicate clientRef "new"' },
  ],
  [
    'a reference without its asset',
    [create({ type: 'Style', referenceAssetId: 'gone' })],
    {
      errorCode: 'referenceAssetMissing',
      message: 'Reference node "new" requires an existing referenceAssetId',
    },
  ],
  [
    'empty settings',
    [create({ type: 'Text', settings: {} })],
    {
      errorCode: 'modelCapabilityRejected',
      message: 'Patch is empty',
      suggestions: {
        imageModels: ['plain', 'rich'],
        videoModels: ['film', 'sketch', MOTION_CONTROL],
      },
    },
  ],
  [
    'a model that is not there',
    [create({ settings: { imageModel: 'dall' } })],
    { message: 'Unknown image model "dall"' },
  ],
  [
    'settings that name a clip that is not there',
    [create({ settings: { selectedVideoFrameSourceNodeId: 'gone' } })],
    { message: 'Selected video frame source "gone" was not found' },
  ],
  [
    'a change of nothing',
    [update('gone', { title: 'x' })],
    { errorCode: 'nodeNotFound', suggestions: { nodeId: 'gone' } },
  ],
  [
    'a field of another type, whatever the agent takes the node for',
    [update('text', { imageModel: 'rich' }, { nodeType: 'Image' })],
    {
      errorCode: 'patchInvalid',
      message: 'Image generation fields are not allowed for node type "Text"',
    },
  ],
  [
    'a link as an input',
    [connect('link', 'image')],
    { errorCode: 'connectionInvalid', message: 'Cannot connect "Link" to "Image"' },
  ],
  [
    'a connection in a circle',
    [connect('child', 'image')],
    { errorCode: 'connectionCycle', message: 'Connection would create a cycle' },
  ],
  [
    'a moment of a clip that is made from the image',
    [frame('image', 'fed')],
    { errorCode: 'connectionCycle' },
  ],
  [
    'the same as a change of the image',
    [update('image', { selectedVideoFrameSourceNodeId: 'fed' })],
    { errorCode: 'connectionCycle' },
  ],
  [
    'a moment of a second clip',
    [frame('still', 'fed')],
    { errorCode: 'selectedVideoFrameInputConflict' },
  ],
  [
    'a range that ends before it begins',
    [trim(5, 5)],
    { errorCode: 'mediaOperationInvalid', message: 'Trim start must be less than trim end' },
  ],
  ['a range without an end', [trim(0, 0)], { errorCode: 'schemaInvalid' }],
  [
    'a generation of what nothing generates',
    [{ type: 'queueNodes', targets: [{ nodeId: 'look' }] }],
    {
      errorCode: 'queueTargetInvalid',
      message: 'Node type "Style" cannot be queued by the agent',
    },
  ],
  [
    'a list of which one is not there',
    [{ type: 'deleteNodes', targets: [{ nodeId: 'text' }, { nodeId: 'gone' }] }],
    { errorCode: 'nodeNotFound', message: 'deleteNodes target was not found' },
  ],
])('refuses %s', (_, operations, refusal) => {
  expect(apply(canvas, operations)).toMatchObject({ ok: false, ...refusal });
});

test('one operation that fails takes the others with it', () => {
  // The first two operations are valid by themselves. The third names nodes that don't exist, so
  // the refusal points to index 2 and no changes are handed out for the other two.
  const result = apply(canvas, [create({}), update('text', { prompt: 'Fog' }), connect('a', 'b')]);
  expect(result).toMatchObject({ ok: false, operationIndex: 2 });
  expect(result.changes).toBeUndefined();
});

test('nodes go by their names within a transaction, whatever these are', () => {
  // Names that go wrong as keys of a plain object: assigning to `__proto__` sets the prototype,
  // `constructor` is found although nobody added it, and `7` changes the order.
  const names = ['__proto__', 'constructor', '7'];
  const result = apply(canvas, [
    create(...names.map((clientRef) => ({ clientRef }))),
    {
      type: 'connectNodes',
      connections: [{ source: { clientRef: '__proto__' }, target: { clientRef: 'constructor' } }],
    },
  ]);
  const ids = new Map(Object.entries(result.createdNodeIds ?? {}));
  // JavaScript lists integer-like keys first, so `7` moves ahead of the two names that were
  // created before it. `__proto__` has to appear as a key of its own.
  expect([...ids.keys()]).toEqual(['7', '__proto__', 'constructor']);
  // In the id, each run of other characters becomes one hyphen, and a hyphen at either end is
  // dropped: `__proto__` turns into `-proto-` and then `proto`. Eight hex digits of a hash follow.
  expect([...ids.values()]).toContainEqual(expect.stringMatching(/^agent-proto-[0-9a-f]{8}$/));
  expect(nodesOf(result).get(ids.get('constructor')!)?.parentIds).toEqual([ids.get('__proto__')]);
  // The very same object, not an equal one: a node that no operation touches isn't copied.
  expect(nodesOf(result).get('text')).toBe(canvas.nodes[0]);
});

// The left side is what the agent sends, the right side the fields that must result. An empty
// entry still gets a model, a ratio and a resolution. A ratio written in the prompt is taken over
// as the setting, so 9:16 replaces the 16:9 of the first row, and the title made from the prompt
// drops the leading article.
test.each([
  [{}, { imageModel: 'rich', aspectRatio: '16:9', resolution: '2K', status: 'idle' }],
  [{ prompt: 'A tall tower, 9:16' }, { title: 'Tall tower, 9:16', aspectRatio: '9:16' }],
  [
    { title: 'The hero', settings: { imageModel: 'rich-one' } },
    { title: 'The hero', model: 'rich' },
  ],
  [{ type: 'Video' }, { videoModel: 'film', videoDuration: 5, resolution: '720p' }],
  [
    { type: 'Text', prompt: 'Words' },
    { prompt: 'Words', textMode: 'editing', title: 'Words' },
  ],
] as [object, Partial<WorkflowNode>][])('%j becomes a node that can run', (entry, fields) => {
  // The document starts empty, hence the callout code 1 in all rows.
  const { document } = apply(documentOf(), [create(entry)]);
  expect(document?.nodes[0]).toMatchObject({ ...position, ...fields, calloutCode: '1' });
});

test('a picture for which no size is named gets that of a new card, and not the smallest', () => {
  // The expected values are deliberately not first in these lists: code that simply took the first
  // entry would give 16:9 and 512 instead of 1:1 and 1K.
  const imageModels = CAPABILITIES.imageModels.map((model) => ({
    ...model,
    aspectRatios: ['16:9', '1:1', '3:2'],
    resolutions: ['512', '1K', '2K'],
  }));
  const capabilities = { ...CAPABILITIES, imageModels };
  // A function, because the same creation runs twice: once with nothing remembered and once after
  // a size was.
  const sizeOf = () => {
    const { document } = apply(documentOf(), [create({})], { capabilities });
    return [document?.nodes[0]?.aspectRatio, document?.nodes[0]?.resolution];
  };
  expect(sizeOf()).toEqual(['1:1', '1K']);
  const imageModel = 'morlavex-nano-banana-2';
  const size = { aspectRatio: '3:2', resolution: '2K' };
  // The size last used goes before the defaults, so the same empty entry now gives 3:2 and 2K.
  rememberNodeModelSettings(makeNode('last', 'Image', { imageModel, ...size }));
  expect(sizeOf()).toEqual(['3:2', '2K']);
  // The memory belongs to the module, not to a document, and would otherwise change the sizes in
  // later tests.
  resetSessionModelMemory();
});

test('a reference brings along the picture that others are made with', () => {
  const asset = { id: 'ada', name: 'Ada', category: 'Character', url: '/library/assets/ada.png' };
  const { document } = apply(
    documentOf(),
    [create({ type: 'Character', referenceAssetId: 'ada', prompt: 'In a hat' })],
    { referenceAssets: [asset as LibraryAsset] },
  );
  // The asset's address becomes the node's result and the status is success, so the node counts as
  // finished without a generation. The agent's prompt is kept beside it.
  expect(document?.nodes[0]).toMatchObject({
    referenceAssetId: 'ada',
    referenceKind: 'character',
    prompt: 'In a hat',
    resultUrl: '/library/assets/ada.png',
    status: 'success',
  });
});

test('new words leave a generated clip as it is and go into a copy, unless asked otherwise', () => {
  const words = { prompt: 'Snow' };
  const copied = apply(canvas, [update('clip', words)]);
  // The agent gave no name for the copy, so the transaction reports it under one of its own. If
  // that is absent, the empty id finds no node and the expectations below fail.
  const id = copied.createdNodeIds?.['prompt-variation-clip-1'] ?? '';
  expect(nodesOf(copied).get('clip')).toBe(nodesOf({ ok: true, document: canvas }).get('clip'));
  const copy = nodesOf(copied).get(id);
  // The copy carries the code of its source with a letter, 3 and then 3A, and starts idle without
  // the source's result.
  expect(copy).toMatchObject({ ...words, status: 'idle', calloutCode: '3A' });
  expect(copy?.resultUrl).toBeUndefined();

  // With `in_place` no node is created, and the clip keeps its finished result although the prompt
  // is now another.
  const inPlace = apply(canvas, [update('clip', words, { resultHandling: 'in_place' })]);
  expect(inPlace.createdNodeIds).toEqual({});
  expect(nodesOf(inPlace).get('clip')).toMatchObject({ ...words, ...made });
});

test('an empty text replaces nothing, as from an agent that fills in every field', () => {
  // The prompt is a single space: blank text counts as empty, too.
  const empty = { title: '', prompt: ' ' };
  const changed = apply(canvas, [
    update('text', { ...empty, title: 'Weather' }),
    update('image', { ...empty, imageModel: '', aspectRatio: '9:16' }),
  ]);
  expect(nodesOf(changed).get('text')).toMatchObject({ title: 'Weather', prompt: 'Mist' });
  expect(nodesOf(changed).get('image')).toMatchObject({ imageModel: 'rich', aspectRatio: '9:16' });
  // Once the empty fields are dropped nothing is left to change, and that is refused rather than
  // accepted without effect.
  expect(apply(canvas, [update('text', empty)])).toMatchObject({ errorCode: 'patchInvalid' });

  // The blank prompt in the settings must not win over the one in the entry, and the blank title
  // leaves room for one made from the prompt.
  const made = apply(documentOf(), [create({ type: 'Text', prompt: 'Fog', settings: empty })]);
  expect(made.document?.nodes[0]).toMatchObject({ title: 'Fog', prompt: 'Fog' });
});

test('only another model than the present one is a choice, since agents repeat that', () => {
  // Differs from the node's present model `rich`, so it is visible whether an update keeps the
  // choice or replaces it.
  const choice = { modelId: 'plain' };
  const image = makeNode('image', 'Image', { imageModel: 'rich', prompt: 'Fog', choice });
  const choiceAfter = (patch: object) =>
    nodesOf(apply(documentOf(image), [update('image', patch)])).get('image')?.choice;
  // The patch repeats `rich`, which the node already has, so the choice stays although the prompt
  // changes. Naming `plain` below is a real switch and replaces it.
  expect(choiceAfter({ prompt: 'Snow', imageModel: 'rich' })).toEqual(choice);
  expect(choiceAfter({ imageModel: 'plain' })).toEqual({ byOthers: true });
});

test('a copy of a node without a callout code gets a number of its own', () => {
  const bare = documentOf(makeNode('clip', 'Video', { prompt: 'Rain', ...made }));
  const { document } = apply(bare, [update('clip', { prompt: 'Snow' })]);
  // There is no code to which a letter could be added. The source stays without one, so the copy
  // at index 1 gets the first free number.
  expect(document?.nodes[1]?.calloutCode).toBe('1');
});

test('a new name changes nothing else, whatever the turn is about', () => {
  const old = documentOf(makeNode('old', 'Image', { model: 'gone', resolution: '8K' }));
  // Both fields would change the node if the intent were applied to it. A patch with only a title
  // must not bring them in.
  const turnIntent = { imageModel: 'rich', aspectRatio: '9:16' };
  const { document } = apply(old, [update('old', { title: 'Tower' })], { turnIntent });
  // Compares the whole node, so the old model and the 8K have to survive as well.
  expect(document?.nodes[0]).toEqual({ ...old.nodes[0], title: 'Tower' });
});

test('another moment of a clip lets go of the picture of the one before', () => {
  const frameUrl = '/library/images/frame.png';
  // The frame's address stands in two fields, as the chosen frame and as the node's result. Both
  // show second 1 and are wrong as soon as the time is 3.
  const shown = documentOf(
    ...canvas.nodes.filter(({ id }) => id === 'clip'),
    makeNode('still', 'Image', {
      parentIds: ['clip'],
      selectedVideoFrameSourceNodeId: 'clip',
      selectedVideoFrameTime: 1,
      selectedVideoFrameUrl: frameUrl,
      resultUrl: frameUrl,
      status: 'success',
    }),
  );
  const result = apply(shown, [update('still', { selectedVideoFrameTime: 3 })]);
  const still = nodesOf(result).get('still');
  // The connection to the clip stays, since only the moment changed. The status goes back to idle
  // because there is no picture for the new moment yet.
  expect(still).toMatchObject({ selectedVideoFrameTime: 3, parentIds: ['clip'], status: 'idle' });
  expect([still?.selectedVideoFrameUrl, still?.resultUrl]).toEqual([undefined, undefined]);
});

test('what a transaction deletes is named nowhere any more, neither by nodes nor by groups', () => {
  // Three members, so that two remain after the deletion and the group still has a reason to
  // exist.
  const members = ['a', 'b', 'c'].map((id) => makeNode(id, 'Image', { groupId: 'g' }));
  const group = { id: 'g', label: 'G', alignment: 'row', nodeIds: ['a', 'b', 'c'] } as const;
  // The member list is copied because `as const` makes it readonly, which the document's type
  // doesn't accept.
  const grouped = {
    ...documentOf(...members, makeNode('d', 'Image', { parentIds: ['a', 'b'] })),
    groups: [{ ...group, nodeIds: [...group.nodeIds] }],
  };
  const { document } = apply(grouped, [{ type: 'deleteNodes', targets: [{ nodeId: 'a' }] }]);
  expect(document?.groups[0]?.nodeIds).toEqual(['b', 'c']);
  // The last node is `d`, which is outside the group and had both `a` and `b` as parents.
  expect(document?.nodes.at(-1)?.parentIds).toEqual(['b']);
});

test('queueing changes nothing, and says how it will go', () => {
  const queue = { type: 'queueNodes', targets: [{ nodeId: 'image' }] };
  // The first queue names no mode and is treated as one for the targets alone. The warnings come
  // in the order of the operations.
  const result = apply(canvas, [queue, { ...queue, mode: 'dependency_graph' }]);
  // The identical document, so queueing doesn't even make a copy. What is to be generated is read
  // from `appliedOperations`, with the targets given as node ids.
  expect(result.document).toBe(canvas);
  expect(result.warnings?.map(({ code }) => code)).toEqual([
    'targetsOnlyQueue',
    'dependencyGraphQueue',
  ]);
  expect(result.appliedOperations?.[0]).toEqual({
    type: 'queueNodes',
    operationIndex: 0,
    nodeIds: ['image'],
  });
});
