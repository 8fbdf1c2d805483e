/*
 * Checks the model catalogs and the functions that read them: lookup by id or alias, reference
 * limits, request counts, managed ids and the end of a model's service. The tests run against the
 * real catalog entries, so a changed limit, alias or setting there can fail a test here. The last
 * test also sets the clock, because the answer of `isEndedModel` depends on the current day.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  getMorlavexGatewayModel,
  isMorlavexManagedMediaModel,
  isMorlavexOmniModel,
} from './morlavex-managed-models.ts';
import {
  findImageModel,
  findVideoModel,
  getImageGenerationAttemptCount,
  getImageInputLimit,
  getVideoReferenceAudioLimit,
  getVideoReferenceImageLimit,
  getVideoReferenceTotalLimit,
  getVideoReferenceVideoLimit,
  IMAGE_MODELS,
  isEndedModel,
  VIDEO_MODELS,
} from './providers.ts';

test('the catalogs hold each model once, under ids that no alias repeats', () => {
  const names = [...IMAGE_MODELS, ...VIDEO_MODELS].flatMap(({ id, aliases = [] }) => [
    id,
    ...aliases,
  ]);
  // The lookup maps keep one entry per key, so with a repeated name the later entry would silently
  // hide the earlier one.
  expect(new Set(names).size).toBe(names.length);
  // The finders lower-case the id they are asked for, so a capital letter in a catalog id or alias
  // would make it unreachable.
  expect(names.filter((name) => name !== name.toLowerCase())).toEqual([]);
});

test.each([
  [getImageInputLimit, ' GEMINI-PRO ', 14],
  [getImageInputLimit, 'nano-banana-pro', 14],
  [getImageInputLimit, 'kie-gpt-image-2', 1],
  [getImageInputLimit, 'constructor', 0],
  [getVideoReferenceImageLimit, 'fal-minimax-h3-max', 9],
  [getVideoReferenceImageLimit, 'fal-minimax-h3-max-turbo', 0],
  [getVideoReferenceImageLimit, 'morlavex-veo-3.1-fast', 0],
  [getVideoReferenceImageLimit, 'kie-veo3-fast', 3],
  [getVideoReferenceTotalLimit, 'pika-seedance-2-5', 50],
  [getVideoReferenceTotalLimit, 'pika-kling-3-omni', 0],
  [getVideoReferenceAudioLimit, 'runware-gemini-omni', 0],
  [getVideoReferenceVideoLimit, 'runware-gemini-omni', 3],
] as const)('%o of "%s" is %i', (limit, model, expected) => {
  expect(limit(model)).toBe(expected);
});

// Only the numbers 2 and 4 count as variations, so 3 and the text '2' both fall back to 1.
test.each([
  ['gemini-flash', 4, 4],
  ['gemini-flash', 3, 1],
  ['fal-reve-2.1', 4, 1],
  ['openrouter-grok-imagine-image-quality', 2, 2],
  ['nano-banana-pro', 2, 1],
  ['morlavex-nano-banana-2', 2, 2],
  ['gemini-flash', '2', 1],
])('a run of %s with %s variations sends %i requests', (model, variations, requests) => {
  expect(getImageGenerationAttemptCount(model, variations)).toBe(requests);
});

test('settings that the tables spell out survive', () => {
  expect(findVideoModel('runware-veo-3-1')?.durations).toEqual([4, 6, 7, 8]);
  expect(findVideoModel('runware-kling-3-turbo')).toMatchObject({
    durations: [3, 6, 8],
    aspectRatios: ['16:9'],
  });
  // `toBe(false)` also fails on undefined, so the model must be found and the field spelled out.
  expect(findVideoModel('grok-imagine-video-1.5-preview')?.supportsVideoEdit).toBe(false);
  expect(findImageModel('grok-imagine-image-quality')).toMatchObject({
    id: 'grok-imagine-image-2.0',
    qualities: ['medium', 'low'],
  });
  expect(findImageModel('morlavex-nano-banana')).toMatchObject({
    name: 'Image',
    capabilityModelId: 'gemini-flash',
  });
});

test('only exact ids of media models are managed', () => {
  expect(isMorlavexManagedMediaModel(' morlavex-veo-3.1-fast')).toBe(true);
  expect(isMorlavexManagedMediaModel('MORLAVEX-VEO-3.1-FAST')).toBe(false);
  expect(isMorlavexManagedMediaModel('morlavex-veo-fast')).toBe(false);
  expect(getMorlavexGatewayModel('morlavex-gpt-5.6-luna')).toBeNull();
  expect(isMorlavexOmniModel('morlavex-gemini-omni-1.1')).toBe(true);
  expect(isMorlavexOmniModel('gemini-omni')).toBe(false);
});

test('a model can be chosen until the day on which its service ends it', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  // This runs even when an expectation fails, so the faked date can't leak into other tests.
  onTestFinished(() => {
    vi.useRealTimers();
  });
  // The clock is set before each question, so the function must read the date when called, not on
  // import.
  const isEndedOn = (day: string) => {
    vi.setSystemTime(`${day}T12:00:00Z`);
    return isEndedModel({ id: 'gpt-image-2' });
  };
  expect([isEndedOn('2027-02-09'), isEndedOn('2027-02-10')]).toEqual([false, true]);
  expect(isEndedModel({ id: 'fal-nano-banana-2' })).toBe(false);
});
