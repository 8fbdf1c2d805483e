/*
 * Checks how settings and models are fitted to each other, from snapping single values to working
 * out which models are active. Most cases call pure lookups with fixed ids. The one about new
 * nodes goes through the session memory: remembering a node fills it, and the default settings are
 * then read from it.
 */
import { beforeEach, expect, test } from 'vitest';
import {
  getModelExtraCapabilities,
  isModelWebSearchAvailable,
} from '../../shared/catalog/model-capabilities.ts';
import {
  clampSettingsToModel,
  getRequestedModelId,
  switchModelKeepingVariant,
} from '../../shared/models/model-settings.ts';
import {
  findClosestAspectRatioOption,
  snapNumberOption,
  snapOption,
} from '../../shared/models/nearest-option.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { resolveActiveModelIds } from './active-models.ts';
import { getLastModelForType, resetSessionModelMemory } from './model-memory.ts';
import { getModelDefaultSettings, rememberNodeModelSettings } from './model-settings.ts';

// The memory lives in module variables, so what one test remembers would otherwise be the starting
// point of the next.
beforeEach(resetSessionModelMemory);

// 3:2 is 1.5, nearer to 16:9 (about 1.78) than to 1:1. Blanks and case are ignored, but the result
// has the option's own spelling. "Auto" has no ratio to compare and falls to the first option, 4K
// falls to the larger one, and an empty list gives undefined.
test.each([
  ['3:2', ['16:9', '1:1'], '16:9'],
  [' 768p ', ['480P', '768P'], '768P'],
  ['Auto', ['16:9', '1:1'], '16:9'],
  ['4K', ['720p', '1080p'], '1080p'],
  ['3:2', ['Auto'], 'Auto'],
  ['1K', [], undefined],
])('"%s" among %j becomes %s', (value, options, expected) => {
  expect(snapOption(value, options)).toBe(expected);
});

// Some ids lead to another model's id. One that the catalogue doesn't know is passed on as it is,
// not swapped for a default.
test.each([
  ['Image', 'nano-banana-2-lite', 'gemini-flash-lite'],
  ['Image', 'morlavex-nano-banana', 'morlavex-nano-banana-2'],
  ['Image', 'unknown', 'unknown'],
  ['Video', 'morlavex-veo-fast', 'morlavex-veo-3.1-fast'],
  ['Video', 'fal-wan-3-prime', 'fal-wan-3-prime'],
] as const)('%s: %s is asked for as %s', (type, model, requested) => {
  expect(getRequestedModelId({ type, model })).toBe(requested);
});

test('a duration between two options takes the nearest, on a tie the earlier', () => {
  // 7.5 is 2.5 away from both options, so the earlier one wins. A missing value takes the first
  // option.
  expect([7, 7.5, 9, undefined].map((value) => snapNumberOption(value, [5, 10]))).toEqual([
    5, 5, 10, 5,
  ]);
  // 5:3 is about 1.67, which is 0.11 from 16:9 and 0.33 from 4:3.
  expect(findClosestAspectRatioOption(5 / 3, ['16:9', '4:3', '1:1'], 'Auto')).toBe('16:9');
  // "Auto" can't be measured against a ratio, so the fallback is returned although it isn't among
  // the options.
  expect(findClosestAspectRatioOption(1, ['Auto'], '9:16')).toBe('9:16');
});

test('settings that a model lacks are dropped, and an unknown model keeps all', () => {
  const settings = {
    aspectRatio: '3:2',
    resolution: '4K',
    webSearch: true,
    thinkingLevel: 'high',
    videoDuration: 5,
    variationCount: 4,
  } as const;
  expect(clampSettingsToModel('gemini-pro', settings)).toMatchObject({
    aspectRatio: '3:2',
    webSearch: true,
    thinkingLevel: undefined,
    videoDuration: undefined,
    variationCount: 4,
  });
  // `toBe` asks for the very same object, not an equal copy.
  expect(clampSettingsToModel('unheard-of', settings)).toBe(settings);
});

test('a new node starts with what was last used with its model', () => {
  // Nothing is remembered yet, so these are the model's first options.
  expect(getModelDefaultSettings('gemini-flash')).toMatchObject({
    aspectRatio: '1:1',
    resolution: '512',
    variationCount: 1,
    webSearch: false,
    thinkingLevel: 'low',
  });
  rememberNodeModelSettings(
    makeNode('a', 'Image', {
      imageModel: 'nano-banana-2-google',
      aspectRatio: '21:9',
      variationCount: 4,
    }),
  );
  // The node names its model by another id, yet the memory is found under this one.
  expect(getLastModelForType('Image')).toBe('gemini-flash');
  expect(getModelDefaultSettings('gemini-flash')).toMatchObject({
    aspectRatio: '21:9',
    variationCount: 4,
  });
});

// The prime variant carries over to fal-wan-3, which has one, but not to veo-3.1. Without an
// earlier prime model, the id stays as asked.
test.each([
  ['pika-wan-3-prime', 'fal-wan-3', 'fal-wan-3-prime'],
  ['pika-wan-3-prime', 'veo-3.1', 'veo-3.1'],
  ['pika-wan-3', 'fal-wan-3', 'fal-wan-3'],
  [undefined, 'own-model', 'own-model'],
])('from %s to %s gives %s', (previous, next, expected) => {
  expect(switchModelKeepingVariant(previous, next)).toBe(expected);
});

test('models are active when they are enabled and somebody pays for them', () => {
  const { activeModelIds, managedReady } = resolveActiveModelIds({
    enabledModels: new Set(['gemini-flash', 'gpt-image-2', 'morlavex-nano-banana-2']),
    validatedProviderIds: ['google'],
    managedProviderStatus: 'ready',
  });
  // gpt-image-2 is enabled but drops out, since only Google's key is validated. The list also
  // fixes the order: the managed model comes first, although it was enabled last.
  expect([...activeModelIds]).toEqual(['morlavex-nano-banana-2', 'gemini-flash']);
  expect(managedReady).toBe(true);
});

// The same model can search from text but not from an image. The mode may also be left out.
test('web search depends on the model and its mode', () => {
  expect(isModelWebSearchAvailable('kie-seedance-2-fast', 'text-to-video')).toBe(true);
  expect(isModelWebSearchAvailable('kie-seedance-2-fast', 'image-to-video')).toBe(false);
  expect(isModelWebSearchAvailable('kie-seedance-2')).toBe(true);
  expect(getModelExtraCapabilities('morlavex-nano-banana-2')).toEqual({});
});
