/*
 * Checks how the settings a person names in a message are merged into the assistant's tool input,
 * and how the settings that nodes end up with are reported back. Small made-up models stand in for
 * the real ones, and each differs in the one property that a test needs. The create helper covers
 * new nodes, while changes go through bindTurnIntentToUpdate or, for a whole input,
 * bindTurnIntentToToolInput.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../workflow-node.ts';
import { formatTurnIntentForPrompt, parseTurnIntent } from './agent-turn-intent.ts';
import { collectAppliedNodeControls } from './applied-node-controls.ts';
import {
  bindTurnIntentToCreateNode,
  bindTurnIntentToToolInput,
  bindTurnIntentToUpdate,
} from './bind-turn-intent.ts';
import type { ImageCapability, VideoCapability } from './canvas-context.ts';

const image = (id: string, more: Partial<ImageCapability> = {}): ImageCapability => ({
  id,
  name: id,
  provider: 'fal',
  kind: 'image',
  aspectRatios: ['1:1', '16:9'],
  resolutions: ['1k', '4k'],
  ...more,
});
const video = (id: string, more: Partial<VideoCapability> = {}): VideoCapability => ({
  id,
  name: id,
  provider: 'fal',
  kind: 'video',
  aspectRatios: ['16:9', '9:16'],
  resolutions: ['720p'],
  durations: [5, 10],
  ...more,
});
/**
 * The three video models cover the three meanings of durations: a list to choose from, undefined
 * for any length, and an empty list for a model that takes no length.
 */
const capabilities = {
  imageModels: [image('pencil'), image('brush', { aliases: ['Big-Brush'], recommended: true })],
  videoModels: [
    video('reel'),
    video('reel-fast', { durations: undefined }),
    video('reel-fixed', { durations: [] }),
  ],
};

/**
 * Returns only the settings, so a table row needn't repeat the type and the prompt. The default
 * prompt names no setting, which keeps it from influencing the result.
 */
const create = (type: string, settings: object, turn: object = {}, prompt = 'a boat') =>
  bindTurnIntentToCreateNode({ type, prompt, settings }, turn, capabilities).settings;

// Columns are the name of the case, the node type, the assistant's settings, the person's wishes
// and the expected settings. A length of 7.5 is 2.5 away from both 5 and 10, and the shorter one
// is expected.
test.each([
  ['the recommended model by itself', 'Image', {}, {}, { imageModel: 'brush' }],
  ['a model by its alias', 'Image', { imageModel: 'big-brush' }, {}, { imageModel: 'brush' }],
  [
    'the person’s model before that of the assistant',
    'Image',
    { imageModel: 'brush' },
    { imageModel: 'pencil' },
    { imageModel: 'pencil' },
  ],
  [
    'a shape as the model writes it',
    'Image',
    { imageModel: 'pencil', resolution: '1k' },
    { resolution: '4K' },
    { imageModel: 'pencil', resolution: '4k' },
  ],
  [
    'no substitute for a shape that the model lacks',
    'Image',
    { imageModel: 'pencil', aspectRatio: '1:1' },
    { aspectRatio: '21:9' },
    { imageModel: 'pencil', aspectRatio: '1:1' },
  ],
  [
    'the nearest length, the shorter one in doubt',
    'Video',
    { videoModel: 'reel', videoDuration: 10 },
    { videoDuration: 7.5 },
    { videoModel: 'reel', videoDuration: 5 },
  ],
  [
    'any length where the model lists none',
    'Video',
    { videoModel: 'reel-fast' },
    { videoDuration: 7 },
    { videoModel: 'reel-fast', videoDuration: 7 },
  ],
  [
    'no length where the model has its own',
    'Video',
    { videoModel: 'reel-fixed' },
    { videoDuration: 7 },
    { videoModel: 'reel-fixed' },
  ],
  [
    'mode and sound only where the assistant chose none',
    'Video',
    { videoModel: 'reel', generateAudio: true },
    { generateAudio: false, videoMode: 'reference' },
    { videoModel: 'reel', generateAudio: true, videoMode: 'reference' },
  ],
  [
    'a model that is not offered as it was written',
    'Video',
    { videoModel: 'unknown' },
    {},
    { videoModel: 'unknown' },
  ],
] as [string, string, object, object, object][])(
  'a new node gets %s',
  (_, type, given, turn, settings) => {
    expect(create(type, given, turn)).toEqual(settings);
  },
);

// Both values must reach the assistant, although the last one alone is the chosen aspectRatio.
test('the assistant reads all formats of a message', () => {
  const turn = parseTurnIntent('a poster in 16:9, and one in 1:1 for the shop');
  expect(formatTurnIntentForPrompt(turn)).toBe('Turn selections: aspectRatio=16:9 or 1:1.');
});

test('words of a new prompt count where nothing else was said', () => {
  // "fast" in the prompt is expected to lead to reel-fast; the next prompt lacks the word and gets
  // reel.
  expect(create('Video', {}, {}, 'a fast boat, 9:16, 10s')).toEqual({
    videoModel: 'reel-fast',
    aspectRatio: '9:16',
    videoDuration: 10,
  });
  // "for 2 seconds" is a moment within the clip and must not replace the given 10.
  expect(create('Video', { videoDuration: 10 }, {}, 'It drifts for 2 seconds, then sinks')).toEqual(
    { videoModel: 'reel', videoDuration: 10 },
  );
  const shape = { imageModel: 'pencil', aspectRatio: '1:1' };
  // The screen in the picture is 16:9, not the picture, so the given 1:1 has to stay.
  expect(create('Image', shape, {}, 'A 16:9 screen on a wall')).toEqual(shape);
});

test('a prompt that speaks of 4K makes no picture larger', () => {
  const prompt = 'A harbour, masterpiece, 4K';
  const pencil = { imageModel: 'pencil' };
  expect(create('Image', pencil, {}, prompt)).toEqual(pencil);
  const update = { nodeType: 'Image', patch: { prompt } };
  const node = { type: 'Image', resolution: '1k', ...pencil };
  // The patch gains the node's model but no resolution, so the picture stays at 1k.
  expect(bindTurnIntentToUpdate(update, {}, capabilities, node).patch).toEqual({
    prompt,
    ...pencil,
  });
  // The same prompt with 4K among the person's wishes does set it, in the model's own spelling.
  expect(create('Image', pencil, { resolution: '4K' }, prompt)).toMatchObject({ resolution: '4k' });
});

test('a change keeps the model and the length that the node has', () => {
  // The node's length of 10 contradicts its prompt on purpose, which shows whether a length is
  // taken from the wrong place.
  const node = { id: 'a', type: 'Video', videoModel: 'reel-fast', prompt: '5s', videoDuration: 10 };
  const bind = (patch: object, turn = {}) =>
    bindTurnIntentToUpdate({ nodeType: 'Video', patch }, turn, capabilities, node).patch;
  // A change of title alone gains neither model nor length, even though the person named 5
  // seconds.
  expect(bind({ title: 'Boat' }, { videoDuration: 5 })).toEqual({ title: 'Boat' });
  // The new prompt brings in the node's model, but its "5s" doesn't become a length; only the
  // person's own wish does that, as in the last case.
  expect(bind({ prompt: '5s of fog' })).toEqual({ prompt: '5s of fog', videoModel: 'reel-fast' });
  expect(bind({ aspectRatio: '9:16' })).toEqual({ aspectRatio: '9:16', videoModel: 'reel-fast' });
  expect(bind({ prompt: 'a boat' }, { videoDuration: 5 })).toEqual({
    prompt: 'a boat',
    videoModel: 'reel-fast',
    videoDuration: 5,
  });
});

test('a clip keeps its fast mode and its model until another one is asked for', () => {
  const fast = { videoModels: [video('wan', { aliases: ['wan-prime'] }), video('reel')] };
  const modelAfter = (videoModel: string, patch: object) =>
    bindTurnIntentToUpdate({ nodeType: 'Video', patch: { prompt: 'Fog', ...patch } }, {}, fast, {
      type: 'Video',
      videoModel,
    }).patch;
  // The alias is kept as it stands and isn't replaced by the id "wan", because the alias is what
  // carries the fast mode.
  expect(modelAfter('wan-prime', {})).toEqual({ prompt: 'Fog', videoModel: 'wan-prime' });
  // A model that isn't offered is not written into the patch.
  expect(modelAfter('switched-off', {})).toEqual({ prompt: 'Fog' });
  expect(modelAfter('wan-prime', { videoModel: 'reel' })).toMatchObject({ videoModel: 'reel' });
  expect(modelAfter('reel', { videoModel: 'wan-prime' })).toMatchObject({
    videoModel: 'wan-prime',
  });
});

test('a change leaves a picture its model, also one that can’t be used now', () => {
  const update = { target: { nodeId: 'a' }, nodeType: 'Image', patch: { prompt: 'a boat' } };
  // Frozen, so that any attempt to write into the input or its update throws instead of passing
  // unnoticed.
  const input = Object.freeze({ updates: [Object.freeze(update)] });
  const bind = (imageModel: string) => {
    const nodes = [{ id: 'a', type: 'Image' as const, imageModel }];
    return bindTurnIntentToToolInput('updateNodes', input, {}, capabilities, nodes);
  };
  expect(bind('gone')).toEqual(input);
  const patch = { prompt: 'a boat', imageModel: 'brush' };
  // The node holds an alias in another case, and the patch is expected to carry the id "brush".
  expect(bind('Big-Brush')).toEqual({ updates: [{ ...update, patch }] });
});

test('what no model makes stays as it is, and so does what makes no sense', () => {
  for (const entry of [
    { type: 'Text', prompt: '16:9' },
    { type: 'Image', prompt: '16:9' },
    null,
    'x',
  ]) {
    // toBe asks for the very same object, not an equal copy. The image entry is returned as well,
    // since no capabilities are passed with it.
    expect(bindTurnIntentToCreateNode(entry, { aspectRatio: '1:1' })).toBe(entry);
  }
  const input = { targets: [{ nodeId: 'a' }] };
  expect(bindTurnIntentToToolInput('deleteNodes', input, { videoDuration: 5 })).toBe(input);
});

test('the assistant hears which controls its nodes really have', () => {
  const node = (fields: object) => fields as WorkflowNode;
  // Length 0 and sound false are real values and must survive, whereas the empty aspectRatio of
  // the picture must vanish.
  const nodes = [
    node({ id: 'clip', type: 'Video', videoModel: 'reel', videoDuration: 0, generateAudio: false }),
    node({ id: 'note', type: 'Text' }),
    node({ id: 'other', type: 'Image' }),
    node({ id: 'picture', type: 'Image', imageModel: 'brush', aspectRatio: '' }),
  ];
  const operation = { type: 'updateNodes', updates: [{ target: { nodeId: 'picture' } }] };
  // "clip" counts as created and "picture" as updated. "note" was created too but is a text, and
  // "other" was not touched, so both are missing.
  expect(collectAppliedNodeControls(nodes, { hero: 'clip', plan: 'note' }, operation)).toEqual([
    { nodeId: 'clip', type: 'Video', videoModel: 'reel', videoDuration: 0, generateAudio: false },
    { nodeId: 'picture', type: 'Image', imageModel: 'brush' },
  ]);
});
