/*
 * Finds the provider of a model id by its prefix and decides whether a request for the model has
 * to be refused. Ids are normalized first and then looked up in one ordered table. A refusal is
 * tested in a fixed order: removed model, unknown family, absent provider, id that the provider
 * doesn't serve. An id of no known family is let through.
 */
import { lowerCaseOf } from '../../../shared/fields.ts';
import type { GenerationProvider } from './provider.ts';

/** The provider of a model id, with its display name. The first pattern that matches counts. */
const FAMILIES: [pattern: RegExp, id: string, label: string][] = [
  [/^vertex-/, 'google-vertex', 'Google Vertex'],
  [/^openrouter-/, 'openrouter', 'OpenRouter'],
  [/^runware-/, 'runware', 'Runware'],
  [/^fal-/, 'fal', 'Fal'],
  [/^kie-/, 'kie', 'Kie'],
  [/^pika-/, 'pika', 'Pika API'],
  [/^nano-banana-2$/, 'kie', 'Kie'],
  [/^kling-/, 'kling', 'Kling'],
  [/^gemini-omni$/, 'google', 'Google Gemini Omni'],
  [/^veo-/, 'google', 'Google Veo'],
  [/^(gemini|imagen)-/, 'google', 'Google Gemini'],
  [/^sora-/, 'openai', 'OpenAI Sora'],
  [/^gpt-image-/, 'openai', 'OpenAI'],
  [/^grok-imagine-(video|image)/, 'xai', 'xAI'],
];

const familyOf = (model: unknown) => {
  const id = lowerCaseOf(model);
  return FAMILIES.find(([pattern]) => pattern.test(id));
};

/**
 * refuseModel compares with the text 'unknown', so the two have to change together.
 */
export const getProviderId = (model: unknown) => familyOf(model)?.[1] ?? 'unknown';
export const getProviderLabel = (model: unknown) => familyOf(model)?.[2] ?? 'provider';

const DEPRECATED_IMAGE_MODEL_IDS = ['grok-imagine-text-to-image', 'grok-imagine-image-to-image'];
const DEPRECATED_VIDEO_MODEL_IDS = [
  'sora-2',
  'kie-kling-2.6-motion-control',
  'kie-kling-2.6-text-to-video',
  'kie-kling-2.6-image-to-video',
  'kie-grok-imagine-text-to-video',
  'kie-grok-imagine-image-to-video',
  'grok-imagine-video',
];
/**
 * The patterns are anchored at the start: `kling-9` is removed by its prefix, while
 * `kie-kling-2.6-text-to-video` doesn't begin with `kling-` and needs its own entry in the list.
 */
const isRemoved = {
  image: (id: string) => DEPRECATED_IMAGE_MODEL_IDS.includes(id) || id.startsWith('kling-'),
  video: (id: string) => DEPRECATED_VIDEO_MODEL_IDS.includes(id) || /^(hailuo|kling)-/.test(id),
};

/** The reason why a model can't be used; undefined when it can. */
export function refuseModel(
  type: 'image' | 'video',
  model: unknown,
  providers: readonly GenerationProvider[],
) {
  const id = lowerCaseOf(model);
  // Has to come before the family lookup: `hailuo-1` matches no family and would otherwise pass as
  // unknown.
  if (isRemoved[type](id)) return `Model ${model} has been removed from Morlavex.`;
  const providerId = getProviderId(id);
  if (providerId === 'unknown') return undefined;
  const provider = providers.find((one) => one.id === providerId);
  if (!provider)
    return `This version of Morlavex cannot run ${getProviderLabel(id)} models. Choose another model.`;
  // A provider without an image branch gives a list holding undefined, which counts below as
  // serving nothing.
  const branches = type === 'image' ? [provider.images] : (provider.videos ?? []);
  // Only ids that carry the provider's own id are checked. `fal-b` is refused if no branch serves
  // it, whereas `veo-3` belongs to `google`, doesn't start with `google-`, and is let through.
  const isForeign = id.startsWith(`${providerId}-`) && !branches.some((one) => one?.serves(id));
  return isForeign ? `Unsupported ${provider.label} ${type} model: ${model}` : undefined;
}
