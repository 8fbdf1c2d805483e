/*
 * Checks which options and models are offered for pictures and styles, and how settings are mended
 * to fit them. The tests run against the real model catalog, so a change to its entries can change
 * the expected values. Each test first builds the choices for a model and a number of inputs, then
 * reads them or passes them to the repair functions.
 */
import { expect, test } from 'vitest';
import type { ModelSettings } from '../generation-settings.ts';
import { ALL_MODEL_IDS, IMAGE_MODELS } from '../providers.ts';
import {
  getImageChoices,
  getStyleChoices,
  repairImageSettings,
  replaceImageModel,
  settingsForImageModel,
} from './image-choices.ts';

/**
 * With every id active, only the inputs and the models themselves limit what is offered.
 */
const all = new Set(ALL_MODEL_IDS);

test.each([
  {
    of: 'a model that takes none',
    model: 'fal-seedream-5-lite',
    aspectRatios: undefined,
    count: 0,
  },
  { of: 'a model with its own', model: 'gemini-pro', aspectRatios: '1:1', count: 10 },
])('the ratios of $of', ({ model, aspectRatios, count }) => {
  const choices = getImageChoices(model, 0, all);
  expect([choices.aspectRatios[0], choices.aspectRatios.length]).toEqual([aspectRatios, count]);
});

// The same model can lose its variations as soon as it has an input, so the number of inputs is
// part of each case.
test.each([
  ['grok-imagine-image-2.0', 0, true],
  ['grok-imagine-image-2.0', 1, false],
  ['nano-banana-2', 0, false],
  ['gemini-flash', 3, true],
])('%s with %i inputs makes several pictures at once: %s', (model, inputs, expected) => {
  expect(getImageChoices(model, inputs, all).hasVariations).toBe(expected);
});

test('only models that take all inputs are offered', () => {
  const takes = (inputs: number) => getImageChoices(undefined, inputs, all).models;
  // This also requires that no listed model has ended, since ended ones are left out unless they
  // are the current model.
  expect(takes(0)).toEqual(IMAGE_MODELS);
  expect(takes(1).every((model) => model.supportsImageToImage)).toBe(true);
  expect(takes(2).every((model) => model.supportsMultiImage)).toBe(true);
});

// The result undefined has two meanings: the model can stay, or there is nothing to replace it
// with, as in the last case.
test.each([
  [
    'a model whose provider has no key',
    'gemini-flash',
    ['morlavex-nano-banana-2'],
    'morlavex-nano-banana-2',
  ],
  ['a model nobody knows', 'unheard-of', ['gemini-pro'], 'gemini-pro'],
  ['a managed model, even when switched off', 'morlavex-nano-banana-2', ['gemini-pro'], undefined],
  ['a model that is there', 'gemini-pro', ['gemini-flash', 'gemini-pro'], undefined],
  ['a model, with none in its place', 'gemini-flash', [], undefined],
])('%s', (_what, model, active, expected) => {
  expect(replaceImageModel(getImageChoices(model, 0, new Set(active)))?.id).toBe(expected);
});

// The expected objects hold only what must change. A key with the value undefined stands for a
// setting that the model doesn't have. The input's ratio of 4:3 counts only where the settings
// name no ratio.
test.each([
  ['nothing to mend', { aspectRatio: '16:9', resolution: '1K', variationCount: 2 }, undefined],
  [
    'a ratio that is not offered',
    { aspectRatio: '2/1', resolution: '1K', variationCount: 1 },
    { aspectRatio: '16:9' },
  ],
  ['no ratio: that of the input', { resolution: '1K' }, { aspectRatio: '4:3' }],
  ['no size: the usual one', { aspectRatio: '1:1' }, { resolution: '1K' }],
  ['a size that is not offered', { aspectRatio: '1:1', resolution: '1080p' }, { resolution: '1K' }],
  [
    'settings of other models',
    { aspectRatio: '1:1', resolution: '2K', imageQuality: 'low', transparentBackground: true },
    { imageQuality: undefined, transparentBackground: undefined },
  ],
])('%s', (_what, settings: ModelSettings, expected) => {
  const choices = getImageChoices('gemini-pro', 0, all);
  expect(repairImageSettings(settings, choices, 4 / 3)).toEqual(expected);
});

// A missing resolution is looked up as "Auto", which this model offers. The model in the cases
// above has no such option and gets "1K".
test('without a size, a model chooses it where it can', () => {
  const choices = getImageChoices('gpt-image-2', 0, all);
  expect(repairImageSettings({ aspectRatio: '1:1' }, choices, 1)).toEqual({ resolution: 'Auto' });
});

test('a style is square and of moderate size', () => {
  const wide = { aspectRatio: '16:9', resolution: '4K', variationCount: 4 };
  const choices = getStyleChoices('gemini-pro', 1, all);
  // The input is 16:9 too, but a style offers no ratio except 1:1.
  expect(repairImageSettings(wide, choices, 16 / 9)).toEqual({
    aspectRatio: '1:1',
    resolution: '1K',
    variationCount: 1,
  });
});

// Applying a repair must leave nothing to repair, for every picture model. Otherwise, code that
// repairs after each change would never come to rest.
test('what was mended, or carried over to another model, needs no mending', () => {
  const odd = { aspectRatio: 'wide', resolution: '9K', imageQuality: 'best', variationCount: 4 };
  for (const { id } of IMAGE_MODELS) {
    for (const [inputs, getChoices] of [
      ...[0, 2].map((count) => [count, getImageChoices] as const),
      [1, getStyleChoices] as const,
    ]) {
      const choices = getChoices(id, inputs, all);
      const mended = { ...odd, ...repairImageSettings(odd, choices, undefined) };
      // The id is the message of a failed check, to show which model it was.
      expect(repairImageSettings(mended, choices, undefined), id).toBeUndefined();
      const carried = settingsForImageModel(id, inputs, odd);
      const repaired = { ...carried, ...repairImageSettings(carried, choices, undefined) };
      expect(repairImageSettings(repaired, choices, undefined), id).toBeUndefined();
    }
  }
});
