import { isEndedModel } from './catalog/ended-models.ts';
import { IMAGE_MODELS } from './catalog/image-models.ts';
import type { ImageModelEntry, VideoModelEntry } from './catalog/types.ts';
import { VIDEO_MODELS } from './catalog/video-models.ts';
import { getWithheldOptions } from './catalog/withheld-options.ts';
import { lowerCaseOf } from './fields.ts';
import { isMorlavexManagedMediaModel } from './morlavex-managed-models.ts';

export { isEndedModel } from './catalog/ended-models.ts';
export { IMAGE_MODELS } from './catalog/image-models.ts';
export { PROVIDERS } from './catalog/provider-definitions.ts';
export type {
  ImageModelEntry,
  ProviderDefinition,
  ProviderKeyField,
  VideoModelEntry,
} from './catalog/types.ts';
export { VIDEO_MODELS } from './catalog/video-models.ts';

export const ALL_MODEL_IDS = [...IMAGE_MODELS, ...VIDEO_MODELS].map(({ id }) => id);

/** The models that can be chosen. A node may still have another one of the catalog. */
export const OFFERED_IMAGE_MODELS = IMAGE_MODELS.filter((model) => !isEndedModel(model));
export const OFFERED_VIDEO_MODELS = VIDEO_MODELS.filter((model) => !isEndedModel(model));

const entriesById = <Entry extends ImageModelEntry | VideoModelEntry>(entries: Entry[]) =>
  new Map(
    entries.flatMap((entry) => [entry.id, ...(entry.aliases ?? [])].map((id) => [id, entry])),
  );

const imageModelsById = entriesById(IMAGE_MODELS);
const videoModelsById = entriesById(VIDEO_MODELS);

/** The model with this id or alias. */
export const findImageModel = (modelId: unknown) => imageModelsById.get(lowerCaseOf(modelId));
export const findVideoModel = (modelId: unknown) => videoModelsById.get(lowerCaseOf(modelId));

export const getImageInputLimit = (modelId: unknown) =>
  findImageModel(modelId)?.maxInputImages ?? 0;

/**
 * Models that accept first and last frames but no reference media, even if their catalog entry says
 * otherwise.
 */
const frameOnlyModels = new Set([
  'openrouter-minimax-h3-max',
  'runware-minimax-h3-max',
  'fal-minimax-h3-max-turbo',
]);

export const isFrameOnlyMinimaxH3Max = (modelId: unknown) =>
  frameOnlyModels.has(lowerCaseOf(modelId));

const LEAST_REFERENCE_IMAGES = 3;

/**
 * The most reference images that a video model accepts; 0 for fewer than three, which can't be used
 * as references.
 */
export function getVideoReferenceImageLimit(modelId: unknown) {
  const model = findVideoModel(modelId);
  const { mostReferenceImages = Number.POSITIVE_INFINITY } = getWithheldOptions(model?.id);
  const limit = Math.min(
    getVideoReferenceLimit(modelId, 'maxReferenceImages'),
    mostReferenceImages,
  );
  return limit >= LEAST_REFERENCE_IMAGES && model?.supportsReferenceImages ? limit : 0;
}

export const getVideoReferenceVideoLimit = (modelId: unknown) =>
  getVideoReferenceLimit(modelId, 'maxReferenceVideos');

export const getVideoReferenceAudioLimit = (modelId: unknown) =>
  getVideoReferenceLimit(modelId, 'maxReferenceAudios');

/** The most references of all kinds together; 0 means that there is no such limit. */
export const getVideoReferenceTotalLimit = (modelId: unknown) =>
  getVideoReferenceLimit(modelId, 'maxTotalReferences');

function getVideoReferenceLimit(
  modelId: unknown,
  field: 'maxReferenceImages' | 'maxReferenceVideos' | 'maxReferenceAudios' | 'maxTotalReferences',
) {
  if (isFrameOnlyMinimaxH3Max(modelId)) return 0;
  return findVideoModel(modelId)?.[field] ?? 0;
}

/** Whether a clip would be made from more media than the model takes. */
export const exceedsReferenceLimits = (
  modelId: unknown,
  { images, videos, audios }: Record<'images' | 'videos' | 'audios', number>,
) =>
  images > getVideoReferenceImageLimit(modelId) ||
  videos > getVideoReferenceVideoLimit(modelId) ||
  audios > getVideoReferenceAudioLimit(modelId) ||
  images + videos + audios > (getVideoReferenceTotalLimit(modelId) || Number.POSITIVE_INFINITY);

/**
 * The number of provider requests for one run of an image node. Most models return all variations
 * in one answer; the models listed here return one picture per request.
 */
export function getImageGenerationAttemptCount(modelId: unknown, variationCount: unknown = 1) {
  const count = variationCount === 2 || variationCount === 4 ? variationCount : 1;
  const id = String(modelId ?? '').toLowerCase();
  const onePictureEach =
    id.startsWith('gemini-') ||
    id.startsWith('vertex-gemini-') ||
    isMorlavexManagedMediaModel(id) ||
    imageModelsById.get(id)?.id === 'openrouter-grok-imagine-image-2-0';
  return onePictureEach ? count : 1;
}
