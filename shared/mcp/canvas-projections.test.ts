/*
 * Checks what outside agents get to read of a canvas: its pages, node details, model lists and
 * revision. The tests build a small context with `contextOf` and `node`, pass it to a projection
 * and compare the view. Much of the checking concerns limits: what is cut, under which path the
 * cut is reported, and which input is refused with which message.
 */
import { expect, test } from 'vitest';
import type { AgentCanvasContext } from '../agent/canvas-context.ts';
import { bounded } from './bounded.ts';
import {
  projectMcpCanvas,
  projectMcpCapabilities,
  projectMcpNodeDetails,
  revision,
} from './canvas-projections.ts';

const model = { provider: 'p', aliases: ['alias'] };
/**
 * `more` is spread last, so a test can replace any default, such as `groups`. The cast allows a
 * context with only the fields that the projections read.
 */
const contextOf = (nodes: object[], more: object = {}) =>
  ({
    workflowId: 'w',
    workflowTitle: 'W',
    nodes,
    edges: [],
    groups: [],
    selectedNodeIds: [],
    viewport: { x: 0 },
    nodeAffordances: {},
    availableReferenceAssets: [],
    capabilities: {
      imageModels: [{ id: 'i', name: 'I', ...model, recommended: true, resolutions: ['1K'] }],
      videoModels: [{ id: 'v', name: 'V', ...model, durations: [5] }],
      supportedNodeTypes: ['Text'],
      validatedProviderIds: ['p'],
    },
    ...more,
  }) as unknown as AgentCanvasContext;
const node = (id: string, more: object = {}) => ({
  id,
  type: 'Image',
  title: '',
  status: 'idle',
  x: 1,
  y: 2,
  parentIds: [],
  ...more,
});
const many = (count: number) => Array.from({ length: count }, (_, index) => `${index}`);

test('a revision is the standard hash of the JSON text', () => {
  expect(revision([])).toBe('741638a5');
  // Items are hashed one at a time, but the result must equal the hash of the whole text. An
  // undefined item counts as null, as in JSON, and characters outside ASCII must not break the
  // match.
  expect(revision([[{ a: 1 }, 'é’'], undefined, 2])).toBe('fe19e0cc');
});

// Of 120 nodes, the default page ends at 50 and names the next offset. The page from 100 holds the
// last 20, and an offset past the end gives an empty page, not an error.
test.each([
  [{}, 50, { nextOffset: 50 }],
  [{ offset: 100 }, 20, {}],
  [{ offset: 500 }, 0, {}],
])('a large canvas comes page by page: %o', (input, length, rest) => {
  const view = projectMcpCanvas(contextOf(many(120).map((id) => node(id))), [], input);
  expect(view.context.nodes).toHaveLength(length);
  expect(view).toMatchObject({ nodeCount: 120, ...rest });
  // `toMatchObject` ignores extra properties, so a needless `nextOffset` on the last page would go
  // unnoticed without this line.
  expect('nextOffset' in view).toBe('nextOffset' in rest);
});

test.each([{ limit: 0 }, { limit: 101 }, { offset: -1 }, { offset: 1.5 }])(
  'there is no page %o',
  (input) => {
    expect(() => projectMcpCanvas(contextOf([]), [], input)).toThrow('Use offset >= 0 and limit');
  },
);

test('the overview names what it cuts', () => {
  const long = 'x'.repeat(250);
  const context = contextOf([node('a', { title: long, parentIds: many(150), videoModel: 'v' })], {
    groups: [{ id: 'g', label: long, nodeIds: ['a'] }],
  });
  // The context has no affordances, so `hasResult` can only come from this output.
  const view = projectMcpCanvas(context, [{ nodeId: 'a', resultUrl: '/library/a.png' }], {});
  expect(view.context.nodes[0]).toEqual({
    id: 'a',
    type: 'Image',
    title: 'x'.repeat(200),
    status: 'idle',
    x: 1,
    y: 2,
    modelId: 'v',
    parentIds: many(100),
    hasResult: true,
    parentCount: 150,
  });
  expect(view.context.groups[0]?.label).toHaveLength(200);
  expect(view).toHaveProperty('truncatedFields', ['nodes.a.title', 'nodes.a.parentIds']);
});

test('details keep inline media and endless texts out, and say so', () => {
  const context = contextOf([
    node('a', { prompt: 'Like DATA:image/png;base64,AAAA' }),
    node('b', { prompt: 'y'.repeat(16_001) }),
  ]);
  const outputs = [{ nodeId: 'a', resultUrl: 'blob:x', lastFrame: '/library/last.png' }];
  // The nodes come in canvas order, not in the order asked for, and the repeated "a" counts once.
  const view = projectMcpNodeDetails(context, outputs, { nodeIds: ['b', 'a', 'a'] });
  expect(view.nodes).toEqual([
    expect.not.objectContaining({ prompt: expect.anything() }),
    expect.objectContaining({ prompt: 'y'.repeat(16_000) }),
  ]);
  expect(view.outputs).toEqual([{ nodeId: 'a', lastFrame: '/library/last.png' }]);
  // Both views hash the whole canvas, so their revisions can be compared. The paths name nodes by
  // their place in the answer, but outputs by their node id.
  expect(view).toMatchObject({
    revision: projectMcpCanvas(context, outputs, {}).revision,
    truncatedFields: ['nodes.0.prompt', 'nodes.1.prompt', 'outputs.a.resultUrl'],
  });
});

test.each([
  [undefined, 'requires 1-20'],
  [many(21), 'requires 1-20'],
  [['a', ''], 'requires 1-20'],
  [['a', 'gone'], 'Unknown nodeIds'],
])('there are no details of %o', (nodeIds, message) => {
  expect(() => projectMcpNodeDetails(contextOf([node('a')]), [], { nodeIds })).toThrow(message);
});

test('what lies too deep is left out, and a list keeps its first hundred', () => {
  let deep: object = { end: 1 };
  // The outermost object has depth 0 and `{ end: 1 }` depth 12, the last that is allowed. Its
  // value 1 has depth 13 and is cut.
  for (let depth = 0; depth < 12; depth++) deep = { in: deep };
  const cut: string[] = [];
  // "data: a, b" stays, because the word before the comma is "a" and not the one with "data:".
  // Null stays too, since only undefined items are dropped.
  expect(bounded([many(101), 'data: a, b', null], 'x', cut)).toEqual([
    many(100),
    'data: a, b',
    null,
  ]);
  bounded(deep, 'd', cut);
  expect(cut).toEqual(['x.0', `d${'.in'.repeat(12)}.end`]);
});

// Asking for models by id gives full details even with "summary". A known id that the type filter
// excludes gives an empty list.
test.each([
  [{}, [{ id: 'i', name: 'I', provider: 'p', type: 'image', recommended: true }, { id: 'v' }]],
  [{ modelIds: ['v'], detail: 'summary' }, [{ id: 'v', durations: [5] }]],
  [{ type: 'image', modelIds: ['v'] }, []],
  [{ detail: 'full', providerId: 'p', limit: 1 }, [{ id: 'i', resolutions: ['1K'] }]],
])('the models that are asked for by %o', (input, models) => {
  expect(projectMcpCapabilities(contextOf([]), input).models).toMatchObject(models);
});

// The first case shows that an alias isn't accepted in place of the exact model id.
test.each([
  [{ modelIds: ['alias'] }, 'Unknown modelIds. Read the compact'],
  [{ modelIds: [] }, 'modelIds must contain'],
  [{ type: 'audio' }, 'type must be'],
  [{ detail: 'all' }, 'detail must be'],
  [{ providerId: '' }, 'providerId must be'],
])('no models are told for %o', (input, message) => {
  expect(() => projectMcpCapabilities(contextOf([]), input)).toThrow(message);
});
