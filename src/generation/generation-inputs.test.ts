/*
 * Checks in tables which inputs reach an image or a video request. Each case builds parents with
 * small factories, links them to a child through `parentIds`, indexes them all and looks at what
 * `getImageInputs` or `getVideoInputs` returns, so nothing is sent. The second table also compares
 * this with `getVideoSetup`, which keeps what a person sees equal to what is sent.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { getVideoSetup } from '../document/inputs/video-setup.ts';
import { indexNodes } from '../document/node-index.ts';
import { getImageInputs } from './image-inputs.ts';
import { getVideoInputs } from './video-inputs.ts';

/**
 * In the second table this id also decides that the child is a video node, so an image case there
 * can't use it.
 */
const SEEDANCE = 'kie-seedance-2-5';

/**
 * The address follows from the id, so `picture('a')` has `/a.png`. Fields come last and can
 * replace it.
 */
const picture = (id: string, fields: Partial<WorkflowNode> = {}) =>
  makeNode(id, 'Image', { resultUrl: `/${id}.png`, ...fields });
/**
 * Has no `lastFrame` unless a case gives one. That separates a frame that is known from one that
 * has to be taken.
 */
const clip = (id: string, fields: Partial<WorkflowNode> = {}) =>
  makeNode(id, 'Video', { resultUrl: `/${id}.mp4`, ...fields });
const sound = (id: string) => makeNode(id, 'Audio', { resultUrl: `/${id}.mp3` });
/**
 * Has no result, only its id as the prompt. With parents, it shows whether pictures pass through a
 * text.
 */
const text = (id: string, parentIds: string[] = []) =>
  makeNode(id, 'Text', { prompt: id, parentIds });

// `others` are in the index but are not parents of the child, so they count only if a parent leads
// to them. In the stack, index 9 is beyond two pictures and ends at the last one, `/2.png`. The
// stack and the variations also keep their own `/a.png`, which must not be chosen. The two empty
// nodes that feed each other make sure that the search ends.
test.each([
  { what: 'a picture', parents: [picture('a')], given: ['/a.png'] },
  {
    what: 'the picture that a stack shows',
    parents: [picture('a', { resultUrls: ['/1.png', '/2.png'], carouselIndex: 9 })],
    given: ['/2.png'],
  },
  {
    what: 'the first variation that is there',
    parents: [
      picture('a', {
        imageVariations: [{ status: 'failed' }, { status: 'success', url: '/v2.png' }],
      }),
    ],
    given: ['/v2.png'],
  },
  {
    what: 'what an empty node would be made from',
    parents: [makeNode('empty', 'Image', { parentIds: ['a'] })],
    others: [picture('a')],
    given: ['/a.png'],
  },
  {
    what: 'nothing through a text',
    parents: [text('t', ['a'])],
    others: [picture('a')],
    given: [],
  },
  {
    what: 'nothing from empty nodes that feed each other',
    parents: [makeNode('b', 'Image', { parentIds: ['c'] })],
    others: [makeNode('c', 'Image', { parentIds: ['b'] })],
    given: [],
  },
  { what: 'no sound', parents: [sound('s')], given: [] },
  {
    what: 'the last frame of a clip',
    parents: [clip('v', { lastFrame: '/last.png' })],
    given: ['/last.png'],
  },
])('an image is made from $what', ({ parents, others = [], given }) => {
  const node = makeNode('child', 'Image', {
    imageModel: 'morlavex-nano-banana-2-lite',
    parentIds: parents.map(({ id }) => id),
  });
  const inputs = getImageInputs(node, indexNodes([...others, ...parents, node]));
  // Compares the whole list, so an additional input or another order fails too.
  expect(inputs.map(({ sourceUrl }) => sourceUrl)).toEqual(given);
});

/**
 * One list for two limits: the image model in the table below takes the first three, while the
 * video model takes all eight.
 */
const eight = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'].map((id) => picture(id));

// The picture `far` is never a direct parent. It arrives through an empty node, but not through
// `planned`, whose own prompt means that it is still to be made. In the case with two ways, `a` is
// reached through the empty node and directly, and must be sent once.
test.each<{ what: string; model: string; parents: WorkflowNode[]; sent: string[] }>([
  {
    what: 'a picture that comes through an empty one, before another',
    model: 'morlavex-nano-banana-2-lite',
    parents: [makeNode('empty', 'Image', { parentIds: ['far'] }), picture('a')],
    sent: ['/far.png', '/a.png'],
  },
  {
    what: 'nothing of what an image is made from that is still to be made',
    model: 'morlavex-nano-banana-2-lite',
    parents: [makeNode('planned', 'Image', { parentIds: ['far'], prompt: 'In red' }), picture('a')],
    sent: ['/a.png'],
  },
  {
    what: 'a picture that comes in two ways',
    model: 'morlavex-nano-banana-2-lite',
    parents: [makeNode('empty', 'Image', { parentIds: ['a'] }), picture('a')],
    sent: ['/a.png'],
  },
  {
    what: 'more pictures than the model takes',
    model: 'grok-imagine-image-2.0',
    parents: eight,
    sent: ['/a.png', '/b.png', '/c.png'],
  },
  {
    what: 'an empty node before eight pictures',
    model: SEEDANCE,
    parents: [makeNode('empty'), ...eight],
    sent: eight.map(({ resultUrl = '' }) => resultUrl),
  },
])('a person sees what is sent: $what', ({ model, parents, sent }) => {
  const isVideo = model === SEEDANCE;
  const node = makeNode('child', isVideo ? 'Video' : 'Image', {
    ...(isVideo ? { videoModel: model } : { imageModel: model }),
    parentIds: parents.map(({ id }) => id),
  });
  // `far` is indexed for every case, including those in which nothing leads to it.
  const nodes = indexNodes([picture('far'), ...parents, node]);
  // Video cases here look at reference images only, so their parents must be numerous enough not
  // to become start and end frames.
  const request = isVideo
    ? getVideoInputs(node, nodes).referenceImages
    : getImageInputs(node, nodes).map(({ sourceUrl }) => sourceUrl);
  // The setup names its sources by id, so they are looked up to compare addresses. An id that
  // isn't found leaves a gap in the list and fails the test.
  const seen = getVideoSetup(node, nodes).inputs.map(({ sourceId = '' }) => nodes.get(sourceId));
  // One assertion for both lists, so a failure shows whether the request, the display or both are
  // wrong.
  expect([request, seen.map((source) => source?.resultUrl)]).toEqual([sent, sent]);
});

/**
 * Builds a video child and returns its request with the inputs reduced to their roles. The model
 * is `veo-3.1` unless a case names another. Errors from `getVideoInputs` pass through, which the
 * last table needs.
 */
function inputsOf(parents: readonly WorkflowNode[], fields: Partial<WorkflowNode> = {}) {
  const node = makeNode('child', 'Video', {
    videoModel: 'veo-3.1',
    parentIds: parents.map(({ id }) => id),
    ...fields,
  });
  const { generationInputs, ...request } = getVideoInputs(node, indexNodes([...parents, node]));
  return { ...request, roles: generationInputs.map(({ role }) => role) };
}

// `sent` lists only the fields that matter to a case. Shapes are reduced to a ratio: 1080/1920
// divided by 120 gives 9:16, and 480/480 gives 1:1. In the chosen order, `b` is the start and `a`
// the end, although `a` is connected first.
test.each([
  { what: 'words alone', parents: [text('t')], sent: { videoMode: 'standard', roles: [] } },
  {
    what: 'one picture',
    parents: [makeNode('empty'), picture('a')],
    sent: { videoMode: 'standard', imageBase64: '/a.png', roles: ['image'] },
  },
  {
    what: 'two pictures',
    parents: [picture('a'), picture('b')],
    sent: { videoMode: 'frame-to-frame', imageBase64: '/a.png', lastFrameBase64: '/b.png' },
  },
  {
    what: 'two pictures in the chosen order',
    parents: [picture('a'), picture('b')],
    fields: {
      frameInputs: [
        { nodeId: 'a', order: 'end' as const },
        { nodeId: 'b', order: 'start' as const },
      ],
    },
    sent: { imageBase64: '/b.png', lastFrameBase64: '/a.png', roles: ['start-frame', 'end-frame'] },
  },
  {
    what: 'three pictures',
    parents: [picture('a'), picture('b'), picture('c')],
    fields: { videoModel: SEEDANCE },
    sent: { videoMode: 'reference', referenceImages: ['/a.png', '/b.png', '/c.png'] },
  },
  {
    what: 'a picture and a sound',
    parents: [sound('s'), picture('a')],
    fields: { videoModel: SEEDANCE },
    sent: { referenceImages: ['/a.png'], referenceAudios: ['/s.mp3'] },
  },
  {
    what: 'a clip whose last frame is known',
    parents: [clip('v', { lastFrame: '/last.png', resultAspectRatio: '1080/1920' })],
    fields: { videoModel: 'morlavex-veo-3.1-lite' },
    sent: { videoMode: 'standard', imageBase64: '/last.png', sourceRatio: '9:16' },
  },
  {
    what: 'a square clip, by a model that makes square ones',
    parents: [clip('v', { lastFrame: '/last.png', resultAspectRatio: '480/480' })],
    fields: { videoModel: 'kie-kling-3.0' },
    sent: { sourceRatio: '1:1' },
  },
  {
    what: 'a clip, by a model that takes no shape',
    parents: [clip('v', { lastFrame: '/last.png', resultAspectRatio: '4/3' })],
    fields: { videoModel: 'fal-kling-3.0' },
    sent: { imageBase64: '/last.png', sourceRatio: undefined },
  },
  {
    what: 'a clip whose last frame has to be taken',
    parents: [clip('v')],
    fields: { videoModel: 'morlavex-veo-3.1-lite' },
    sent: { videoMode: 'standard', lastFrameNeededOf: expect.objectContaining({ id: 'v' }) },
  },
  {
    what: 'a clip that the model extends by itself',
    parents: [clip('v')],
    fields: { videoModel: SEEDANCE },
    sent: { videoMode: 'extend', motionReferenceUrl: '/v.mp4', roles: ['video-source'] },
  },
  {
    what: 'a clip to change',
    parents: [clip('v')],
    fields: { videoMode: 'video-edit' as const },
    sent: { videoMode: 'video-edit', motionReferenceUrl: '/v.mp4', roles: ['video-source'] },
  },
  {
    what: 'a clip whose motion a character takes over',
    parents: [clip('v'), picture('a')],
    fields: { videoModel: 'fal-kling-3-motion-control' },
    sent: {
      videoMode: 'motion-control',
      imageBase64: '/a.png',
      motionReferenceUrl: '/v.mp4',
      roles: ['image', 'motion-reference'],
    },
  },
])('a video is made from $what', ({ parents, fields, sent }) => {
  // Fields that a case doesn't list are ignored, but a listed array has to match in full, so an
  // additional reference image would fail.
  expect(inputsOf(parents, fields)).toMatchObject(sent);
});

/**
 * Shared by two cases, because choosing the reference mode explicitly must not get round what the
 * motion control model needs.
 */
const BOTH_NEEDED =
  'Kling 3 motion control requires both a connected source video and a character image.';

// The pattern leaves the digit open, so the last case only demands that seven pictures are too
// many, whatever the exact limit is.
test.each([
  [[sound('s')], {}, 'Audio references require at least one connected image or video.'],
  [[clip('v')], { videoModel: 'fal-kling-3-motion-control' }, BOTH_NEEDED],
  [
    [clip('v')],
    { videoModel: 'fal-kling-3-motion-control', videoMode: 'reference' as const },
    BOTH_NEEDED,
  ],
  [
    ['a', 'b', 'c', 'd', 'e', 'f', 'g'].map((id) => picture(id)),
    { videoModel: 'morlavex-veo-3.1-lite' },
    /^morlavex-veo-3\.1-lite supports at most \d reference images\.$/,
  ],
])('inputs that no model takes are refused', (parents, fields, message) => {
  // The call is wrapped in a function because the error is thrown at once, before `expect` could
  // receive a value.
  expect(() => inputsOf(parents, fields)).toThrow(message);
});
