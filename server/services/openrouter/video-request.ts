/*
 * Turns an order for a video into the body that OpenRouter expects. The model must be known both
 * to the OpenRouter table and to the shared catalog; then a series of checks looks for inputs the
 * model can't take. Frames, references and the sound setting are added only when present. Unlisted
 * durations, resolutions and ratios are replaced by defaults instead of being refused.
 */
import { Failure } from '../../../shared/failure.ts';
import { findVideoModel, getVideoReferenceImageLimit } from '../../../shared/providers.ts';
import type { Order, VideoAdapterRequest } from '../providers/provider-adapter.ts';
import { imageInput } from './images.ts';
import { findOptionExceptAuto, getOpenRouterVideoModel } from './models.ts';

/**
 * The request for a video. Throws for requests that OpenRouter would refuse, before they cost
 * anything.
 */
export function toOpenRouterVideoRequest(request: Order<VideoAdapterRequest>) {
  const { modelId = '', prompt = '', duration = 0, resolution, aspectRatio } = request;
  const model = getOpenRouterVideoModel(modelId);
  const entry = findVideoModel(modelId);
  if (!model || !entry) throw new Failure(`Unsupported OpenRouter video model: ${modelId}`);
  const refusal = refuse(request, model);
  if (refusal) throw new Failure(refusal);

  const { durations, resolutions, aspectRatios, supportsAudio } = entry;
  const { imageBase64, lastFrameBase64, referenceImages = [], generateAudio } = request;
  // A duration of 5.4 is sent as 5 if the catalog lists 5; a length that isn't listed gives way to
  // the first listed one.
  const seconds = Math.round(duration);
  // Defaults for options that are missing, "Auto" or unlisted. MiniMax models take the last listed
  // resolution and a fixed ratio, the others the first entry of each list.
  const usual = model.startsWith('minimax/')
    ? { resolution: resolutions.at(-1), ratio: '16:9' }
    : { resolution: resolutions[0], ratio: aspectRatios[0] };
  const frames = [
    ...(imageBase64 ? [{ ...imageInput(imageBase64), frame_type: 'first_frame' }] : []),
    ...(lastFrameBase64 ? [{ ...imageInput(lastFrameBase64), frame_type: 'last_frame' }] : []),
  ];
  return {
    model,
    prompt,
    duration: durations.includes(seconds) ? seconds : durations[0],
    // OpenRouter writes "720p" where the catalog may have "720P".
    resolution: (findOptionExceptAuto(resolutions, resolution) ?? usual.resolution)?.replace(
      /P$/,
      'p',
    ),
    aspect_ratio: findOptionExceptAuto(aspectRatios, aspectRatio) ?? usual.ratio,
    ...(supportsAudio && generateAudio !== undefined && { generate_audio: generateAudio }),
    ...(frames.length > 0 && { frame_images: frames }),
    ...(referenceImages.length > 0 && { input_references: referenceImages.map(imageInput) }),
  };
}

/**
 * Returns the reason for a refusal, or undefined if there is none; the caller throws it. It must
 * run after the catalog check, because it relies on the entry being there.
 */
function refuse(request: Order<VideoAdapterRequest>, model: string) {
  const { modelId, imageBase64, lastFrameBase64, referenceImages = [] } = request;
  const { supportsMultiImage, supportsImageToVideo } = findVideoModel(modelId)!;
  const most = getVideoReferenceImageLimit(modelId);
  if (lastFrameBase64 && !supportsMultiImage) {
    return `${model} does not support last-frame video generation.`;
  }
  if (imageBase64 && !supportsImageToVideo) {
    return `${model} does not support first-frame video generation.`;
  }
  if (request.referenceVideos?.length || request.referenceAudios?.length) {
    return `${model} does not support video or audio references through OpenRouter.`;
  }
  if (referenceImages.length === 0) return undefined;
  if (most === 0) return `${model} does not support reference-image video generation.`;
  if (referenceImages.length > most) return `${model} supports at most ${most} reference images.`;
  // With a limit of 3, four references already fail on their number, while two references together
  // with a first or last frame fail here.
  return imageBase64 || lastFrameBase64
    ? 'OpenRouter video generation accepts either frame images or reference images, not both.'
    : undefined;
}
