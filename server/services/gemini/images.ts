/*
 * Turns an image order into a Google interaction, sends it and returns the picture. The settings
 * are checked and translated first, so an unsupported one fails before anything is ordered. The
 * body is then posted, and the resulting interaction is followed to its media. If Google no longer
 * has the earlier interaction that an order refers to, the order is sent once more without the
 * reference, provided that input pictures go along.
 */
import {
  getModelExtraCapabilities,
  type ModelExtraCapabilities,
} from '../../../shared/catalog/model-capabilities.ts';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { filledTextOf } from '../../../shared/fields.ts';
import { findImageModel } from '../../../shared/providers.ts';
import { isAutoAspectRatio } from '../library/imageHelpers.ts';
import type { ImageAdapterRequest, Order } from '../providers/provider-adapter.ts';
import { followInteraction, isInteractionMissing, postGeminiInteraction } from './interactions.ts';

const NO_IMAGE = 'No image data returned from Gemini';

/** Google's names of the models. Their capabilities are in the catalog. */
const API_MODELS = new Map([
  ['gemini-flash', 'gemini-3.1-flash-image'],
  ['gemini-flash-lite', 'gemini-3.1-flash-lite-image'],
]);

/**
 * Normalises the requested id and finds what belongs to it. An unknown id such as
 * 'nano-banana-pro' stays in `modelId`, for messages and capabilities, while catalog entry and API
 * name fall back to the pro model. A blank id counts as 'gemini-pro'.
 */
function modelOf(requested: string | undefined) {
  const modelId = requested?.trim().toLowerCase() || 'gemini-pro';
  // The assertion holds only while the catalog contains 'gemini-pro' and the keys of `API_MODELS`.
  const entry = findImageModel(API_MODELS.has(modelId) ? modelId : 'gemini-pro')!;
  const apiModelId = API_MODELS.get(modelId) ?? 'gemini-3-pro-image';
  return { modelId, apiModelId, entry, extra: getModelExtraCapabilities(modelId) };
}

/** The aspect ratios among which "Auto" chooses the one nearest to the input pictures. */
export const getGeminiImageAspectRatios = (modelId: string) => modelOf(modelId).entry.aspectRatios;

/**
 * The ratios of this one model are the permitted list for all models. Computed while the module
 * loads, so it must stay below `API_MODELS`, which `modelOf` reads.
 */
const ALL_RATIOS = getGeminiImageAspectRatios('gemini-flash');

export type GeminiImageRequest = Order<ImageAdapterRequest>;

/**
 * The return type `never` lets callers use this in place of a value, as `mapThinkingLevel` does.
 */
function refuse(message: string): never {
  throw new Failure(message, { statusCode: 400 });
}

/**
 * The settings of the request besides prompt and pictures. Throws for unsupported settings before
 * anything is sent.
 */
function buildGeminiImageInteractionControls(request: GeminiImageRequest) {
  const { modelId, extra } = modelOf(request.modelId);
  const { webSearch, imageSearch, thinkingLevel, previousInteractionId } = request;
  // Only a literal `true` switches a search on; other truthy values are ignored.
  if (webSearch === true && !extra.webSearch) {
    refuse(`Google Search is not supported by ${modelId}.`);
  }
  if (imageSearch === true) {
    refuse(
      'Google Image Search is deferred until Morlavex renders the required Google search suggestions.',
    );
  }
  const previousId = previousInteractionId?.trim();
  // Unset settings leave no field behind, not even an undefined one. The summary relies on this
  // when it tests for `previous_interaction_id` with `in`.
  return {
    ...(webSearch === true && { tools: [{ type: 'google_search' }] }),
    ...(thinkingLevel && {
      generation_config: { thinking_level: mapThinkingLevel(thinkingLevel, extra) },
    }),
    ...(previousId && { previous_interaction_id: previousId }),
  };
}

/**
 * Maps 'low' and 'minimal' to 'minimal' and keeps 'high', ignoring case and outer spaces: 'LOW '
 * gives 'minimal', while 'medium' is refused. The model's own list of levels is checked only for
 * being there.
 */
function mapThinkingLevel(requested: string, { thinkingLevels }: ModelExtraCapabilities) {
  if (!thinkingLevels) refuse('thinkingLevel is only supported by Gemini 3.1 Flash image models.');
  const level = String(requested).trim().toLowerCase();
  if (level === 'low' || level === 'minimal') return 'minimal';
  return level === 'high' ? level : refuse('thinkingLevel must be either "low" or "high".');
}

/**
 * Returns undefined for "Auto", so that the field is left out and Google decides. A ratio that
 * isn't listed becomes '1:1' instead of an error.
 */
function mapAspectRatio(requested: string | undefined) {
  if (isAutoAspectRatio(requested)) return undefined;
  const ratio = String(requested).trim();
  return ALL_RATIOS.includes(ratio) ? ratio : '1:1';
}

/**
 * Keys must match exactly, including case. '1K' is missing because it is the fallback for whatever
 * isn't found here.
 */
const IMAGE_SIZES = new Map([
  ['512', '512'],
  ['0.5K', '512'],
  ['2K', '2K'],
  ['4K', '4K'],
]);

/** An input picture as part of the request. Base64 without a type is treated as PNG. */
function imagePart(input: string) {
  // Without a match the header is empty, so `slice(0)` keeps the whole input. For
  // 'data:image/webp;base64,YQ==' the header has 23 characters and 'YQ==' remains.
  const [header = '', mimeType = 'image/png'] = /^data:(image\/\w+);base64,/.exec(input) ?? [];
  return { type: 'image', mime_type: mimeType, data: input.slice(header.length) };
}

/** The request's body, and a summary of it for errors and logs. */
export function buildGeminiImageInteraction(request: GeminiImageRequest) {
  const { prompt = '', imageBase64Array = [], aspectRatio, resolution } = request;
  const controls = buildGeminiImageInteractionControls(request);
  const { modelId, apiModelId, entry } = modelOf(request.modelId);
  // Pictures beyond the model's maximum are dropped from the end without an error.
  const images = imageBase64Array.slice(0, entry.maxInputImages);
  const ratio = mapAspectRatio(aspectRatio);
  // A model with a single resolution gets '1K' whatever was requested.
  const isSized = entry.resolutions.length > 1;
  const size = (isSized && IMAGE_SIZES.get(resolution?.trim() ?? '')) || '1K';
  // The summary carries the number of pictures instead of their data, and no prompt, since it ends
  // up in logs and errors.
  return {
    body: {
      model: apiModelId,
      input: [{ type: 'text', text: prompt }, ...images.map(imagePart)],
      response_format: {
        type: 'image',
        mime_type: 'image/jpeg',
        image_size: size,
        ...(ratio && { aspect_ratio: ratio }),
      },
      ...controls,
    },
    requestSummary: {
      model: apiModelId,
      modelId,
      imageReferenceCount: images.length,
      mappedRatio: ratio ?? null,
      mappedResolution: size,
      webSearch: request.webSearch === true,
      imageSearch: request.imageSearch === true,
      thinkingLevel: controls.generation_config?.thinking_level ?? null,
      hasPreviousInteractionId: 'previous_interaction_id' in controls,
    },
  };
}

export async function generateGeminiImageWithMetadata(request: GeminiImageRequest) {
  const { body, requestSummary } = buildGeminiImageInteraction(request);
  const { mappedRatio, mappedResolution, imageReferenceCount } = requestSummary;
  const { model: apiModelId } = body;
  console.log('[Gemini Image] Generating with:', {
    model: apiModelId,
    images: imageReferenceCount,
    resolution: mappedResolution,
    aspectRatio: mappedRatio ?? 'Auto (provider default)',
    prompt: `${request.prompt?.slice(0, 80)}...`,
  });
  const order = (what: object) => postGeminiInteraction(request, what, requestSummary);
  // The first handler may order again; the second logs what is left, be it the original error or
  // that of the second attempt, and passes it on.
  const interaction = await order(body)
    .catch((error) => {
      const { previous_interaction_id: previousId, ...afresh } = body;
      // Start afresh only if the input pictures are sent along. Otherwise the user would pay for an
      // unrelated picture.
      if (!previousId || imageReferenceCount === 0 || !isInteractionMissing(error)) throw error;
      return order(afresh);
    })
    .catch((error) => {
      console.error('[Gemini Image] API Error Details:', messageOf(error), requestSummary);
      throw error;
    });
  const call = { apiKey: request.apiKey };
  const media = await followInteraction(interaction, call, 'image', NO_IMAGE);
  // After a fresh start this is the id of the new interaction, not of the one that was missing.
  return { media, interactionId: filledTextOf(interaction.id), apiModelId };
}

export async function generateGeminiImage(request: GeminiImageRequest) {
  const { media } = await generateGeminiImageWithMetadata(request);
  // Only media that arrived as bytes count here; other media end in the error for a missing image.
  if ('bytes' in media) return media.bytes;
  throw new Failure(NO_IMAGE);
}
