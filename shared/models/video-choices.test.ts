/*
 * Checks how the inputs of a video node decide which models it is offered, when its model gives
 * way to another, and which settings remain open, locked or absent. Most cases build choices with
 * getVideoChoices and pass them on to replaceVideoModel or repairVideoSettings. They use the real
 * VIDEO_MODELS, so its entries and their order affect the results.
 */
import { expect, test } from 'vitest';
import { VIDEO_MODELS } from '../providers.ts';
import type { NodeType } from '../workflow-node.ts';
import {
  getVideoChoices,
  repairVideoSettings,
  replaceVideoModel,
  settingsForVideoModel,
} from './video-choices.ts';
import type { VideoSetup } from './video-mode.ts';

/**
 * Both are preferred replacements. When both are usable, the one that comes first in VIDEO_MODELS
 * wins.
 */
const OMNI = 'morlavex-gemini-omni';
const OMNI_1_1 = 'morlavex-gemini-omni-1.1';
const everything = new Set(VIDEO_MODELS.map(({ id }) => id));

/**
 * No input is marked as awaited, so all of them count as having media.
 */
const setup = (mode: VideoSetup['mode'], ...types: NodeType[]): VideoSetup => ({
  mode,
  inputs: types.map((type, i) => ({ id: `${i}`, type })),
});

// A motion control model needs exactly one clip. Without a picture it stays on a node that already
// has it, but without a clip it is replaced. A case that leaves out `next` expects no replacement,
// as does one with undefined.
test.each([
  { id: 'morlavex-veo-3.1-lite', given: setup('text-to-video'), next: undefined },
  { id: 'gone', given: setup('text-to-video'), next: OMNI },
  // This model takes no end frame, so it is replaced.
  { id: OMNI, given: setup('frame-to-frame', 'Image', 'Image'), next: OMNI_1_1 },
  { id: OMNI, given: setup('reference', 'Image', 'Video'), next: undefined },
  { id: 'veo-3.1', given: setup('reference', 'Image', 'Video'), next: OMNI },
  { id: 'fal-kling-3-motion-control', given: setup('reference', 'Video'), next: undefined },
  { id: 'fal-kling-3-motion-control', given: setup('reference', 'Image'), next: OMNI },
  { id: 'pika-kling-3-motion-control', given: setup('reference', 'Video', 'Image') },
  { id: 'fal-flux-3-video', given: setup('draft-enhance', 'Video'), next: undefined },
])('$id for $given.mode gives way to $next', ({ id, given, next }) => {
  expect(replaceVideoModel(getVideoChoices({ modelId: id }, given, everything), given)?.id).toBe(
    next,
  );
});

// OMNI is missing from the offered models here, yet it stays because it is managed and can still
// make a clip from text. The other model has no such exception and gives way to the one active
// model.
test('a managed model that is switched off stays, another one does not', () => {
  const given = setup('text-to-video');
  const active = new Set([OMNI_1_1]);
  expect(
    replaceVideoModel(getVideoChoices({ modelId: OMNI }, given, active), given),
  ).toBeUndefined();
  const other = getVideoChoices({ modelId: 'veo-3.1' }, given, active);
  expect(replaceVideoModel(other, given)?.id).toBe(OMNI_1_1);
});

test('a model that its service has ended stays on its node, and is offered to no other', () => {
  const given = setup('text-to-video');
  // Looks at one provider only, so that entries of other services don't affect the lists.
  const offeredTo = (modelId: string) =>
    getVideoChoices({ modelId }, given, everything)
      .models.filter(({ provider }) => provider === 'google')
      .map(({ id }) => id);
  expect(offeredTo('veo-3.1-fast')).toEqual(['veo-3.1-fast', 'gemini-omni']);
  // An unknown id matches no entry, so no model counts as the current one and the ended model is
  // left out.
  expect(offeredTo('gone')).toEqual(['gemini-omni']);
});

const NONE = { resolutions: [], aspectRatios: [], durations: [] };

// The same mode can end differently per model: in an extension, one has no aspect ratio setting,
// while the other is locked to the shape of the clip. An empty list in a case matches only an
// empty list.
test.each([
  {
    id: 'veo-3.1',
    given: setup('reference', 'Image'),
    choices: { durations: [8], lockedDuration: { value: 8 } },
  },
  { id: 'veo-3.1', given: setup('frame-to-frame', 'Image', 'Image'), choices: { durations: [8] } },
  {
    id: 'kie-veo3-fast',
    given: setup('reference', 'Image'),
    choices: { lockedRatio: { value: '16:9' } },
  },
  {
    id: 'grok-imagine-video-1.5',
    given: setup('reference', 'Image'),
    choices: { resolutions: ['480p', '720p'] },
  },
  { id: OMNI_1_1, given: setup('extend', 'Video'), choices: { aspectRatios: [] } },
  { id: OMNI, given: setup('extend', 'Video'), choices: { lockedRatio: { value: '9:16' } } },
  {
    id: 'runware-kling-3-turbo',
    given: setup('image-to-video', 'Image'),
    choices: { aspectRatios: [] },
  },
  {
    id: 'kie-kling-3.0',
    given: setup('image-to-video', 'Image'),
    choices: { lockedRatio: { value: '9:16' } },
  },
  { id: OMNI_1_1, given: setup('video-edit', 'Video'), choices: NONE },
  {
    id: 'fal-kling-3-motion-control',
    given: setup('reference', 'Video'),
    choices: { ...NONE, needsCharacter: true },
  },
  {
    id: 'fal-wan-3-prime',
    given: setup('text-to-video'),
    choices: { fastMode: { name: 'WAN 3.0', alias: 'fal-wan-3-prime' } },
  },
  {
    id: 'pika-seedance-2-5',
    given: setup('image-to-video', 'Image'),
    choices: { lockedRatio: { value: '9:16' } },
  },
])('what $id lets one choose for $given.mode', ({ id, given, choices }) => {
  // The 9:16 input is what the locks should follow, except for the reference mode that is fixed at
  // 16:9. Without a ratio, the extension with OMNI would have no lock at all.
  expect(getVideoChoices({ modelId: id }, { ...given, ratio: 9 / 16 }, everything)).toMatchObject(
    choices,
  );
});

test('settings that the model does not have are mended once', () => {
  const given = setup('text-to-video');
  // No resolution is passed, so the durations are not narrowed by size, even though the repair
  // then arrives at 1080p.
  const choices = getVideoChoices({ modelId: 'morlavex-veo-3.1-lite' }, given, everything);
  const settings = { resolution: '4K', aspectRatio: '3:4', videoDuration: 5 };
  const repaired = repairVideoSettings(settings, choices, undefined);
  expect(repaired).toEqual({ resolution: '1080p', aspectRatio: '9:16', videoDuration: 4 });
  // Merging the repair and running it again must find nothing to change, otherwise repeated
  // repairs would never settle.
  expect(repairVideoSettings({ ...settings, ...repaired }, choices, undefined)).toBeUndefined();
});

// A missing value counts as on, and only an explicit false turns sound off. Without sound support
// the setting is removed, even if it was true.
test('sound is on unless somebody turned it off, where the model has it', () => {
  expect(settingsForVideoModel('fal-wan-3', {}).generateAudio).toBe(true);
  expect(settingsForVideoModel('fal-wan-3', { generateAudio: false }).generateAudio).toBe(false);
  expect(settingsForVideoModel(OMNI, { generateAudio: true }).generateAudio).toBeUndefined();
});
