import { Failure } from '../../../shared/failure.ts';
import { normalizeModelId } from '../generation/model-provider.ts';
import type { ImageAdapterRequest, VideoAdapterRequest } from '../provider-adapter.ts';
import { configureFal } from './connection.ts';
import { FAL_IMAGE_MODELS } from './image-models.ts';
import { type FalResult, subscribeFal } from './queue.ts';
import { createFalUploads } from './uploads.ts';
import { enhanceFalDraft, FAL_VIDEO_MODELS } from './video-models.ts';

export { falAddress, requireFalKey } from './connection.ts';
export { type FalResult, getFalTaskRecord } from './queue.ts';

/**
 * For uploads and waiting together. The backend ends its requests after 25 minutes, and the result
 * has to be fetched as well; a task that takes longer is left to recovery.
 */
const LONGEST_GENERATION_MS = 15 * 60_000;

export const FAL_IMAGE_MODEL_IDS: ReadonlySet<string> = new Set(FAL_IMAGE_MODELS.keys());
export const FAL_VIDEO_MODEL_IDS: ReadonlySet<string> = new Set(FAL_VIDEO_MODELS.keys());

export const isFalImageModel = (modelId: string) =>
  FAL_IMAGE_MODEL_IDS.has(normalizeModelId(modelId));
export const isFalVideoModel = (modelId: string) =>
  FAL_VIDEO_MODEL_IDS.has(normalizeModelId(modelId));

function find<Model>(models: ReadonlyMap<string, Model>, type: string, modelId: string) {
  const id = normalizeModelId(modelId);
  const model = models.get(id);
  if (!model) throw new Failure(`Unsupported Fal ${type} model: ${id || '(empty)'}`);
  return model;
}

export async function generateFalImage({
  imageBase64Array = [],
  variations,
  modelId,
  apiKey,
  onStatus,
  ...settings
}: ImageAdapterRequest): Promise<FalResult> {
  const model = find(FAL_IMAGE_MODELS, 'image', modelId);
  const connection = configureFal(apiKey, LONGEST_GENERATION_MS);
  const { uploadFalImages } = createFalUploads(connection.client);
  const call = model.call({
    ...settings,
    prompt: settings.prompt ?? '',
    images: await uploadFalImages(imageBase64Array, model.maxImages),
    count: variations === 2 || variations === 4 ? variations : 1,
  });
  return subscribeFal(call, connection, onStatus);
}

export interface FalVideoRequest
  extends Omit<
    VideoAdapterRequest,
    'motionReferenceUrl' | 'videoMode' | 'referenceVideos' | 'referenceAudios' | 'generateAudio'
  > {
  referenceVideos?: string[];
  referenceAudios?: string[];
  /** The video to edit, to extend or to take the motion from, also as a web address. */
  motionReferenceBase64?: string;
  generateAudio?: boolean;
  /** Makes the final film of this draft, whatever else is given. */
  draftId?: string;
}

export async function generateFalVideo(request: FalVideoRequest): Promise<FalResult> {
  const { modelId, apiKey, onStatus, draftId, prompt, aspectRatio, resolution } = request;
  const { referenceImages = [], referenceVideos = [], referenceAudios = [] } = request;
  const model = find(FAL_VIDEO_MODELS, 'video', modelId);
  const connection = configureFal(apiKey, LONGEST_GENERATION_MS);
  if (draftId) return subscribeFal(enhanceFalDraft(draftId), connection, onStatus);

  const uploads = createFalUploads(connection.client);
  const [firstFrame, lastFrame, images, videos, audios, sourceVideo] = await Promise.all([
    uploads.uploadFalMedia(request.imageBase64, 'image'),
    uploads.uploadFalMedia(request.lastFrameBase64, 'image'),
    uploads.uploadFalImages(referenceImages, model.maxReferenceImages),
    uploads.uploadFalMediaList(referenceVideos, 'video'),
    uploads.uploadFalMediaList(referenceAudios, 'audio'),
    uploads.uploadFalMedia(request.motionReferenceBase64, 'video'),
  ]);
  const call = model.call({
    ...{ firstFrame, lastFrame, sourceVideo },
    ...{ referenceImages: images, referenceVideos: videos, referenceAudios: audios },
    ...{ prompt: prompt ?? '', aspectRatio, resolution, duration: request.duration },
    generateAudio: request.generateAudio !== false,
  });
  return subscribeFal(call, connection, onStatus);
}
