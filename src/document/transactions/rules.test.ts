/*
 * Checks, table by table, which patches, references and connections are refused. A row describes a
 * node, what is to be done to it and the expected objection; the rule under test returns its
 * message, or undefined when it has none. The model names in the rows are those of CAPABILITIES,
 * so the limits there and the messages expected here have to change together.
 */
import { expect, test } from 'vitest';
import type { AgentNodePatch } from '../../../shared/agent/node-schema.ts';
import type { NodeType, WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../node-index.ts';
import { validateConnectionInputs } from './connection-inputs.ts';
import { validateNodePatch, validateReferencePatch } from './patch-rules.ts';
import { CAPABILITIES, MOTION_CONTROL } from './testing.ts';

/**
 * The model lists all of these values, so an objection in the rows that start from them comes from
 * the patch.
 */
const film: Partial<WorkflowNode> = { videoModel: 'film', aspectRatio: '16:9', resolution: '720p' };
/**
 * The model lists only 2K and 4K. A patch to the supported ratio 9:16 is therefore refused because
 * of the resolution that the node already has.
 */
const rich: Partial<WorkflowNode> = { imageModel: 'rich', resolution: '1K' };

// The columns are the node's type, its fields before the change, the patch and the objection. The
// node is judged as it would be after the patch: with a trim from 4 to 2, even a new prompt is
// refused. For video editing, "film" leaves the capability unset and passes, while "sketch" sets
// it to false and is refused.
test.each([
  ['Text', {}, {}, 'Patch is empty'],
  ['Image', {}, { trimStart: 1 }, 'Trim fields are not allowed for node type "Image"'],
  ['Video', {}, { imageModel: 'rich' }, /^Image generation fields are not allowed/],
  ['Audio', {}, { webSearch: true }, 'Web search is not allowed for node type "Audio"'],
  ['Image', {}, { styleId: 's' }, /^Reference identity fields are not allowed/],
  ['Style', {}, { aspectRatio: '1:1' }, /^Aspect ratio and resolution fields are not allowed/],
  ['Video Trim', { trimStart: 4, trimEnd: 2 }, { prompt: 'x' }, /must be less than "trimEnd"/],
  ['Image', {}, { selectedVideoFrameTime: -1 }, /must be a finite non-negative number/],
  ['Image', rich, { resolution: '8K' }, undefined],
  [
    'Image',
    rich,
    { aspectRatio: '9:16' },
    /Resolution "1K" is not supported by image model "rich"/,
  ],
  ['Image', {}, { imageModel: 'rich', aspectRatio: '1:1' }, /Aspect ratio "1:1" is not supported/],
  ['Video', film, { videoDuration: 7 }, 'Duration "7" is not supported by video model "film"'],
  ['Video', film, { videoMode: 'video-edit' }, undefined],
  ['Video', film, { videoModel: 'sketch', videoMode: 'video-edit' }, /"sketch" does not support/],
  ['Video', film, { videoModel: 'sketch', videoMode: 'reference' }, /support reference images/],
  ['Video', {}, { videoModel: MOTION_CONTROL, videoMode: 'reference' }, undefined],
] as [NodeType, Partial<WorkflowNode>, AgentNodePatch, string | RegExp | undefined][])(
  'a change of %s %j to %j',
  (type, fields, patch, objection) => {
    const said = validateNodePatch(makeNode('n', type, fields), patch, CAPABILITIES);
    // A string only has to occur somewhere in the message, while a pattern with ^ has to match at
    // its start. If the rule has no objection where one is expected, toMatch fails on undefined.
    if (objection) expect(said).toMatch(objection);
    else expect(said).toBeUndefined();
  },
);

test.each([
  [{ referenceAssetId: 'gone' }, 'Reference asset "gone" was not found'],
  [{ selectedVideoFrameTime: 1 }, /^selectedVideoFrameSourceNodeId is required/],
  [{ selectedVideoFrameSourceNodeId: 'gone' }, 'Selected video frame source "gone" was not found'],
  [{ selectedVideoFrameSourceNodeId: 'text' }, /must be a Video or Video Trim node/],
  [{ selectedVideoFrameSourceNodeId: 'clip', selectedVideoFrameTime: 1 }, undefined],
] as [AgentNodePatch, string | RegExp | undefined][])('a reference to %j', (patch, objection) => {
  // Only these two nodes exist and the list of assets below is empty, so "gone" is found neither
  // as a node nor as an asset.
  const nodes = indexNodes([makeNode('text', 'Text'), makeNode('clip', 'Video')]);
  const said = validateReferencePatch(makeNode('n'), patch, nodes, []);
  if (objection) expect(said).toMatch(objection);
  else expect(said).toBeUndefined();
});

const motionControl = { videoModel: MOTION_CONTROL, videoMode: 'reference' };
/**
 * Repeats a type, so that a row can fill a model up to its limit: many('Image', 3) stands for
 * three pictures that are already connected.
 */
const many = (type: NodeType, count: number): NodeType[] => Array(count).fill(type);

// The columns are the target's type and fields, the types that already feed it, the type of the
// next source and the objection. "film" takes 3 images and 4 references in all: a fourth image
// breaks the first limit, while three images, an audio and a video make 5 and break the second. A
// text is no reference that an audio could accompany. For "sketch" the message depends on how many
// images are there already: none, one or two.
test.each([
  ['Image', { imageModel: 'plain' }, [], 'Image', /"plain" does not support image input/],
  ['Image', { imageModel: 'plain' }, ['Image'], 'Image', /does not support multiple image inputs/],
  ['Image', { imageModel: 'rich' }, ['Image'], 'Image', undefined],
  ['Video', { videoModel: 'sketch' }, [], 'Image', /"sketch" does not support image input/],
  ['Video', { videoModel: 'sketch' }, ['Image'], 'Image', /support multiple image inputs/],
  ['Video', { videoModel: 'sketch', videoMode: 'frame-to-frame' }, [], 'Image', undefined],
  ['Video', { videoModel: 'sketch' }, many('Image', 2), 'Image', /at most 0 reference images/],
  ['Video', { videoModel: 'film' }, ['Text'], 'Audio', /^Audio references require at least one/],
  ['Video', { videoModel: 'film' }, many('Image', 3), 'Image', /at most 3 reference images/],
  ['Video', { videoModel: 'film' }, [...many('Image', 3), 'Audio'], 'Video', /4 total references/],
  ['Video', { videoModel: 'film' }, ['Text', 'Image', 'Video'], 'Audio', undefined],
  ['Video', motionControl, ['Video'], 'Image', undefined],
  ['Video', motionControl, ['Image'], 'Video', undefined],
  ['Video', motionControl, ['Video', 'Image'], 'Image', /at most 1 reference images/],
  [
    'Video',
    { videoModel: 'film', frameInputs: [{ nodeId: '0', order: 'start' }] },
    many('Image', 2),
    'Image',
    'First/last frame inputs cannot be combined with reference media',
  ],
] as [NodeType, Partial<WorkflowNode>, NodeType[], NodeType, string | RegExp | undefined][])(
  '%s %j fed by %j takes another %s',
  (type, fields, fedBy, next, objection) => {
    // The ids are the positions in the row, so the frame input with nodeId "0" in the last row
    // means the first picture. The second picture is then a reference beside a frame, which is
    // refused although three images would be within the limit.
    const parents = fedBy.map((parent, index) => makeNode(`${index}`, parent));
    // The next source is not among the parents yet, since the rule judges a connection before it
    // is made.
    const target = makeNode('n', type, { ...fields, parentIds: parents.map(({ id }) => id) });
    const source = makeNode('next', next);
    // The target holds only the ids of its parents. Their types have to come from this index, so
    // the parents must be in it.
    const nodes = indexNodes([...parents, target, source]);
    const said = validateConnectionInputs(source, target, nodes, CAPABILITIES);
    if (objection) expect(said).toMatch(objection);
    else expect(said).toBeUndefined();
  },
);
