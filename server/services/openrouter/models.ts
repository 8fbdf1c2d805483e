/*
 * Maps the app's model ids to the names OpenRouter's API uses, with one table for images and one
 * for videos. An id without an entry gives undefined, which the provider takes as "not served" and
 * the video request turns into an error. A helper matches a requested option against a list
 * without regard to case, so callers can supply their own default with `??`.
 */
import { lookUp } from '../../../shared/fields.ts';

/** OpenRouter's names of our models. Their capabilities are in the catalog. */
const IMAGE_MODELS = {
  'openrouter-gpt-image-2': 'openai/gpt-image-2',
  'openrouter-gemini-3-pro-image': 'google/gemini-3-pro-image',
  'openrouter-gemini-3-1-flash-image': 'google/gemini-3.1-flash-image',
  'openrouter-gemini-3-1-flash-lite-image': 'google/gemini-3.1-flash-lite-image',
  'openrouter-grok-imagine-image-2-0': 'x-ai/grok-imagine-image-2.0',
  'openrouter-grok-imagine-image-quality': 'x-ai/grok-imagine-image-2.0',
  'openrouter-muse-image': 'meta/muse-image',
};

const VIDEO_MODELS = {
  'openrouter-wan-3': 'alibaba/wan-3.0',
  'openrouter-happyhorse-1-0': 'alibaba/happyhorse-1.0',
  'openrouter-happyhorse-1-1': 'alibaba/happyhorse-1.1',
  'openrouter-veo-3-1': 'google/veo-3.1',
  'openrouter-veo-3-1-fast': 'google/veo-3.1-fast',
  'openrouter-veo-3-1-lite': 'google/veo-3.1-lite',
  'openrouter-seedance-2': 'bytedance/seedance-2.0',
  'openrouter-seedance-2-fast': 'bytedance/seedance-2.0-fast',
  'openrouter-kling-3-std': 'kwaivgi/kling-v3.0-std',
  'openrouter-minimax-h3': 'minimax/hailuo-3',
  'openrouter-minimax-h3-max': 'minimax/hailuo-3-max',
};

export const getOpenRouterImageModel = (modelId: string) => lookUp(IMAGE_MODELS, modelId);
export const getOpenRouterVideoModel = (modelId: string) => lookUp(VIDEO_MODELS, modelId);

/**
 * The listed option that equals the wanted one apart from its case; undefined for "Auto" and for
 * unlisted values.
 */
export function findOptionExceptAuto(options: readonly string[], wanted = '') {
  // Wanted " 720p " against a list with "720P" gives "720P", the list's own spelling. An omitted
  // option matches no ordinary entry, so it too ends in the caller's default.
  const plain = wanted.trim().toLowerCase();
  return plain === 'auto' ? undefined : options.find((option) => option.toLowerCase() === plain);
}
