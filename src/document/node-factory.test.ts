/*
 * Checks where new nodes are placed and what they take over from the node they are made from:
 * connections, title, prompt and shape. Placement and naming are read from the returned node, but
 * the shape is read from the shared canvas after the nodes were added.
 */
import { expect, test } from 'vitest';
import type { NodePatch } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { rememberModelSettings } from '../models/model-memory.ts';
import { createConnectedNode, createNodeAt } from './node-factory.ts';
import { canvas } from './store.ts';

/**
 * Screen points become canvas points by subtracting the offset and dividing by the zoom: (300 -
 * 100) / 0.5 and (250 - 50) / 0.5 both give 400.
 */
const viewport = { x: 100, y: 50, zoom: 0.5 };

test('a node asked for at a point lies under it', () => {
  const node = createNodeAt('Image', { x: 300, y: 250 }, viewport);
  expect(node).toMatchObject({
    x: 400 - 170,
    y: 400 - 100,
    status: 'idle',
    imageModel: 'morlavex-nano-banana-2-lite',
    variationCount: 1,
  });
});

// On the right, the new node takes the source as its input, 100 beyond its edge: 100 + 340 + 100 =
// 540. On the left, the new node is the input, so the source's connections grow instead, with the
// new id after the existing one.
test.each([
  ['right', { x: 540, y: 200, parentIds: ['source'] }, undefined],
  ['left', { x: 100 - 365 - 100, y: 200, parentIds: [] }, 2],
] as const)('on the %s side it stands beside its source', (side, fields, parents) => {
  const source = makeNode('source', 'Image', {
    x: 100,
    y: 200,
    customWidth: 340,
    parentIds: ['other'],
  });
  const { node, sourceParentIds } = createConnectedNode('Image', source, { side }, viewport);
  expect(node).toMatchObject(fields);
  expect(sourceParentIds?.length).toBe(parents);
  if (parents) expect(sourceParentIds).toEqual(['other', node.id]);
});

test('a trim is saved under the name of its source', () => {
  const nameOf = (source: NodePatch) => {
    const clip = makeNode('clip', 'Video', source);
    return createConnectedNode('Video Trim', clip, { side: 'right' }, viewport).node;
  };
  expect(nameOf({ title: 'Harbour', prompt: 'Boats' })).toMatchObject({ title: 'Harbour' });
  // A title that merely repeats the type counts as no name, so the prompt has to identify the
  // trim.
  for (const title of [undefined, 'Video'])
    expect(nameOf({ title, prompt: 'Boats' })).toMatchObject({ title: undefined, prompt: 'Boats' });
});

test.each([
  ['Video', '4:3', '16:9'],
  ['Video', '3:4', '9:16'],
  ['Image', '2:3', '9:16'],
  ['Image', undefined, '9:16'],
] as const)(
  'a clip made from a node of type %s in %s is %s, whichever shape was chosen last',
  (type, resultAspectRatio, aspectRatio) => {
    // Only the 4:3 row expects something else than this remembered shape, so it is the one that
    // proves that the source wins.
    rememberModelSettings('morlavex-gemini-omni', { aspectRatio: '9:16' });
    const made = { status: 'success', resultUrl: '/a', resultAspectRatio } as const;
    const source = makeNode('source', type, made);
    const { node } = createConnectedNode('Video', source, { side: 'right' }, viewport);
    canvas.edit({ kind: 'add', nodes: [source, node] });
    expect(canvas.getNode(node.id)?.aspectRatio).toBe(aspectRatio);
  },
);

test.each([
  ['that of the photo', undefined, '4:3'],
  ['the one that was chosen last', '16:9', '16:9'],
])('the shape of a picture made from a photo is %s', (_, lastChosen, aspectRatio) => {
  // For pictures, unlike clips, a remembered shape beats that of the source. The first row needs a
  // memory without a shape for this model, and then 4000/3000 becomes 4:3.
  if (lastChosen) rememberModelSettings('morlavex-nano-banana-2-lite', { aspectRatio: lastChosen });
  const photo = makeNode('photo', 'Image', {
    status: 'success',
    resultUrl: '/a',
    resultAspectRatio: '4000/3000',
  });
  const { node } = createConnectedNode('Image', photo, { side: 'right' }, viewport);
  canvas.edit({ kind: 'add', nodes: [photo, node] });
  expect(canvas.getNode(node.id)?.aspectRatio).toBe(aspectRatio);
});
