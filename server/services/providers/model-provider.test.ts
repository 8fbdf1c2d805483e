/*
 * Checks refuseModel against two made-up providers, and getProviderId against the catalog. The
 * table covers removed models, a provider that isn't in the list, an id that its provider doesn't
 * serve, and ids that pass.
 */
import { expect, test } from 'vitest';
import { isMorlavexManagedMediaModel } from '../../../shared/morlavex-managed-models.ts';
import { ALL_MODEL_IDS } from '../../../shared/providers.ts';
import { getProviderId, refuseModel } from './model-provider.ts';
import type { GenerationProvider, ImageBranch } from './provider.ts';

/**
 * `generate` rejects because refuseModel has to decide from `serves` alone.
 */
const serve = (...ids: string[]): ImageBranch => ({
  serves: (modelId) => ids.includes(modelId),
  generate: () => Promise.reject(new Error('not called')),
});
const provider = (id: string, label: string, images: ImageBranch): GenerationProvider => ({
  id,
  label,
  images,
  keys: [],
  credential: () => '',
  checkKeys: async () => {},
});
/**
 * Google serves nothing here, yet `gemini-flash` passes, since a branch is asked only about ids
 * that start with the provider's own id and a hyphen. Kie is left out of the list, so
 * `nano-banana-2` is refused although its id doesn't mention Kie.
 */
const providers = [provider('fal', 'Fal', serve('fal-a')), provider('google', 'Google', serve())];

// ` FAL-B ` is matched trimmed and in lower case, but the message repeats it as it was sent.
// `hailuo-1` is removed for videos only; as an image model it has no family and passes.
test.each([
  { type: 'image', model: 'fal-a', refusal: undefined },
  { type: 'image', model: ' FAL-B ', refusal: 'Unsupported Fal image model:  FAL-B ' },
  { type: 'image', model: 'gemini-flash', refusal: undefined },
  { type: 'image', model: 'nano-banana-pro', refusal: undefined },
  { type: 'image', model: 'hailuo-1', refusal: undefined },
  { type: 'video', model: 'hailuo-1', refusal: 'Model hailuo-1 has been removed from Morlavex.' },
  { type: 'image', model: 'Kling-9', refusal: 'Model Kling-9 has been removed from Morlavex.' },
  {
    type: 'image',
    model: 'kie-gpt-image-2',
    refusal: 'This version of Morlavex cannot run Kie models. Choose another model.',
  },
  {
    type: 'image',
    model: 'nano-banana-2',
    refusal: 'This version of Morlavex cannot run Kie models. Choose another model.',
  },
] as const)('$type model "$model": $refusal', ({ type, model, refusal }) => {
  expect(refuseModel(type, model, providers)).toBe(refusal);
});

test('every model of the catalog that runs in the backend belongs to a provider', () => {
  const ids = ALL_MODEL_IDS.filter((id) => !isMorlavexManagedMediaModel(id));
  // Comparing the filtered list with an empty one makes a failure show the ids that lack a
  // pattern.
  expect(ids.filter((id) => getProviderId(id) === 'unknown')).toEqual([]);
});
