/*
 * Runs image and video generation on fal, from the application's request to the result. Both
 * generators look the model up, open a connection with the user's key, upload the input media, let
 * the model build its call from the uploaded addresses, and hand that call to the queue. The order
 * matters: an unknown model fails before anything is uploaded, and the call can't be built without
 * the addresses. No state is kept here between requests.
 */
import { Failure } from '../../../shared/failure.ts';
import { lowerCaseOf } from '../../../shared/fields.ts';
import { uploadInputs } from '../../../shared/services/paid-request.ts';
import { resolveProviderAspectRatio } from '../providers/aspect-ratio.ts';
import type {
  ImageAdapterRequest,
  Order,
  VideoAdapterRequest,
} from '../providers/provider-adapter.ts';
import { configureFal } from './connection.ts';
import { FAL_IMAGE_MODELS } from './image-models.ts';
import { type FalResult, subscribeFal } from './queue.ts';
import { createFalUploads } from './uploads.ts';
import { enhanceFalDraft, FAL_VIDEO_MODELS } from './video-models.ts';

export { falAddress, requireFalKey } from './connection.ts';
export { cancelFalTask, type FalResult, getFalTaskRecord } from './queue.ts';

export const FAL_IMAGE_MODEL_IDS: ReadonlySet<string> = new Set(FAL_IMAGE_MODELS.keys());
export const FAL_VIDEO_MODEL_IDS: ReadonlySet<string> = new Set(FAL_VIDEO_MODELS.keys());

/**
 * Spaces around the id and its case don't matter, as in `find`.
 */
export const isFalImageModel = (modelId: string) => FAL_IMAGE_MODEL_IDS.has(lowerCaseOf(modelId));
export const isFalVideoModel = (modelId: string) => FAL_VIDEO_MODEL_IDS.has(lowerCaseOf(modelId));

function find<Model>(models: ReadonlyMap<string, Model>, type: string, modelId?: string) {
  const id = lowerCaseOf(modelId);
  const model = models.get(id);
  if (!model) throw new Failure(`Unsupported Fal ${type} model: ${id || '(empty)'}`);
  return model;
}

export async function generateFalImage(request: Order<ImageAdapterRequest>): Promise<FalResult> {
  const { prompt = '', imageBase64Array = [], variations = 1, apiKey } = request;
  const { resolution } = request;
  const model = find(FAL_IMAGE_MODELS, 'image', request.modelId);
  // A model that needs a size gets a concrete shape here in place of "Auto"; the others may be
  // given "Auto" and translate it themselves.
  const aspectRatio = await resolveProviderAspectRatio({
    aspectRatio: request.aspectRatio,
    imageInputs: imageBase64Array,
    supportedRatios: model.shapes,
    nativeAuto: !model.isSized,
  });
  const connection = configureFal(apiKey, request);
  const { uploadFalImages } = createFalUploads(connection);
  const images = await uploadInputs('Fal', request, () =>
    uploadFalImages(imageBase64Array, model.maxImages),
  );
  // A count other than 2 or 4, such as 3, becomes 1.
  const call = model.call({
    prompt,
    aspectRatio,
    resolution,
    images,
    count: variations === 2 || variations === 4 ? variations : 1,
  });
  return subscribeFal(call, connection, request);
}

interface FalVideoRequest extends Order<VideoAdapterRequest> {
  /** The video to edit, to extend or to take the motion from, as a data URL or a web address. */
  motionReferenceBase64?: string;
}

/**
 * Generates a video. With a `draftId` it only makes the final video of that draft, and ignores the
 * other settings.
 */
export async function generateFalVideo(request: FalVideoRequest): Promise<FalResult> {
  const { modelId, apiKey, draftId, prompt = '', aspectRatio, resolution } = request;
  const { referenceImages = [], referenceVideos = [], referenceAudios = [] } = request;
  const model = find(FAL_VIDEO_MODELS, 'video', modelId);
  const connection = configureFal(apiKey, request);
  // The model must exist even here, though its own `call` isn't used; nothing is uploaded.
  if (draftId) return subscribeFal(enhanceFalDraft(draftId), connection, request);

  const uploads = createFalUploads(connection);
  // The names stand in the order of the promises below, so a new upload has to be added at the
  // same place in both. The uploads run side by side, and the first that fails rejects the whole
  // group.
  const [firstFrame, lastFrame, images, videos, audios, sourceVideo] = await uploadInputs(
    'Fal',
    request,
    () =>
      Promise.all([
        uploads.uploadFalMedia(request.imageBase64, 'image'),
        uploads.uploadFalMedia(request.lastFrameBase64, 'image'),
        uploads.uploadFalImages(referenceImages, model.maxReferenceImages),
        uploads.uploadFalMediaList(referenceVideos, 'video'),
        uploads.uploadFalMediaList(referenceAudios, 'audio'),
        uploads.uploadFalMedia(request.motionReferenceBase64, 'video'),
      ]),
  );
  // `generateAudio` is true unless the request says false, so a missing setting means sound.
  const call = model.call({
    firstFrame,
    lastFrame,
    sourceVideo,
    sourceSeconds: request.sourceMeasures?.seconds,
    referenceImages: images,
    referenceVideos: videos,
    referenceAudios: audios,
    prompt,
    aspectRatio,
    resolution,
    duration: request.duration,
    generateAudio: request.generateAudio !== false,
  });
  return subscribeFal(call, connection, request);
}
