import { Failure } from '../../../shared/failure.ts';
import { fieldsOf, filledTextOf } from '../../../shared/fields.ts';
import {
  getVideoReferenceImageLimit,
  getVideoReferenceVideoLimit,
} from '../../../shared/providers.ts';
import type { Order, VideoAdapterRequest } from '../providers/provider-adapter.ts';

export const GEMINI_OMNI_MODEL = 'gemini-omni-1.1-flash';
const CATALOG_ID = 'gemini-omni';

export type GeminiOmniRequest = Order<VideoAdapterRequest>;

export type OmniTask =
  'text_to_video' | 'image_to_video' | 'reference_to_video' | 'edit' | 'extend';

/**
 * The id of the interaction that made a video, with which the video can be edited or extended
 * without uploading it. In some countries this is the only way, since Google accepts no other
 * videos there.
 */
export function getGeminiOmniPreviousInteractionId(providerGeneration: unknown) {
  const { providerId, modelId, apiModelId, interactionId } = fieldsOf(providerGeneration);
  const isOwn =
    providerId === 'google' &&
    modelId === CATALOG_ID &&
    (apiModelId === undefined || apiModelId === GEMINI_OMNI_MODEL);
  return isOwn ? filledTextOf(interactionId) : undefined;
}

export function chooseTask(
  { videoMode, motionReferenceUrl, imageBase64 }: GeminiOmniRequest,
  hasReferences: boolean,
): OmniTask {
  if (videoMode === 'video-edit') return 'edit';
  if (videoMode === 'extend') return 'extend';
  if (motionReferenceUrl && !hasReferences && !imageBase64) return 'extend';
  if (hasReferences) return 'reference_to_video';
  return imageBase64 ? 'image_to_video' : 'text_to_video';
}

function mapGeminiOmniDuration(requested: unknown) {
  const seconds = Number(requested);
  return Number.isInteger(seconds) && seconds >= 3 && seconds <= 10 ? seconds : 8;
}

export function mapGeminiOmniResolution(requested = '') {
  const resolution = requested.trim().toLowerCase();
  return ['360p', '1080p', '4k'].includes(resolution) ? resolution : '720p';
}

/** Prepares everything about a request that is known before its media are uploaded. */
export function planGeminiOmniRequest(request: GeminiOmniRequest) {
  const { imageBase64, lastFrameBase64, motionReferenceUrl, aspectRatio, resolution } = request;
  if (lastFrameBase64 && !imageBase64) {
    throw new Failure('Gemini Omni interpolation requires a start frame and an end frame.');
  }
  const frames = [imageBase64, lastFrameBase64].filter((frame) => frame !== undefined);
  const referenceImages = (request.referenceImages ?? [])
    .filter(Boolean)
    .slice(0, getVideoReferenceImageLimit(CATALOG_ID));
  const referenceVideos = (request.referenceVideos ?? [])
    .filter(Boolean)
    .slice(0, getVideoReferenceVideoLimit(CATALOG_ID));
  const task = chooseTask(request, referenceImages.length + referenceVideos.length > 0);

  const goesOn = task === 'edit' || task === 'extend';
  const previousInteractionId = goesOn
    ? getGeminiOmniPreviousInteractionId(request.sourceVideoProviderGeneration)
    : undefined;
  const sourceVideo =
    goesOn && !previousInteractionId ? requireSourceVideo(task, motionReferenceUrl) : undefined;
  const images = imagesFor(task, frames, referenceImages);
  const videos = task === 'reference_to_video' ? referenceVideos : [];

  const duration = mapGeminiOmniDuration(request.duration);
  const ratio = aspectRatio === '9:16' ? '9:16' : '16:9';
  const responseFormat = {
    type: 'video',
    delivery: 'uri',
    resolution: mapGeminiOmniResolution(resolution),
    ...(!goesOn && { aspect_ratio: ratio }),
    // Without a duration Google makes, and charges for, ten seconds.
    ...(task !== 'edit' && { duration: `${duration}s` }),
  };
  return {
    sourceVideo,
    images,
    videos,
    previousInteractionId,
    settings: {
      response_format: responseFormat,
      // Google refuses a task beside the interaction to continue, and reads it from the prompt.
      ...(previousInteractionId && { previous_interaction_id: previousInteractionId }),
      ...(!previousInteractionId && { generation_config: { video_config: { task } } }),
    },
    text: buildGeminiOmniPrompt(request.prompt, task, {
      imageCount: images.length,
      videoCount: videos.length,
      hasLastFrame: Boolean(lastFrameBase64),
      duration,
      isTaskTold: !previousInteractionId,
    }),
    requestSummary: {
      model: GEMINI_OMNI_MODEL,
      modelId: CATALOG_ID,
      task,
      mappedRatio: ratio,
      mappedResolution: responseFormat.resolution,
      requestedDuration: request.duration,
      mappedDuration: duration,
      referenceImageCount: referenceImages.length,
      referenceVideoCount: referenceVideos.length,
      hasStartFrame: Boolean(imageBase64),
      hasLastFrame: Boolean(lastFrameBase64),
      hasVideoInput: Boolean(motionReferenceUrl),
      usesPreviousInteractionId: Boolean(previousInteractionId),
      responseFormatKeys: Object.keys(responseFormat),
    },
  };
}

export function imagesFor(task: OmniTask, frames: string[], references: string[]) {
  if (task === 'image_to_video') return frames;
  if (task !== 'reference_to_video') return [];
  // Together with reference videos only, frames would be ignored, so they are sent as references.
  return references.length > 0 ? references : frames;
}

function requireSourceVideo(task: 'edit' | 'extend', sourceVideo: string | undefined) {
  // A web address is not enough: Google only takes uploaded videos.
  if (sourceVideo?.startsWith('data:')) return sourceVideo;
  const what = task === 'edit' ? 'video edit' : 'extend';
  throw new Failure(`Gemini Omni ${what} requires one source video input.`);
}

interface PromptContext {
  imageCount: number;
  videoCount: number;
  hasLastFrame: boolean;
  duration: number;
  /** Whether the request has a field for the task. */
  isTaskTold?: boolean;
}

/**
 * Writes the role of each picture and video into the prompt, since the request has no field for it.
 */
export function buildGeminiOmniPrompt(
  prompt: string | undefined,
  task: OmniTask,
  { imageCount, videoCount, hasLastFrame, duration, isTaskTold = true }: PromptContext,
) {
  const wish = prompt?.trim() ?? '';
  const target = `\n\nTarget final video duration: ${duration} seconds.`;
  if (task === 'edit') return wish;
  if (task === 'extend') {
    // The duration is that of the new part, not of the final video.
    const next = wish || 'Continue the scene.';
    return isTaskTold ? next : `Extend the video after its last frame. ${next}`;
  }
  if (task === 'image_to_video') {
    return hasLastFrame
      ? `[# Sources <FIRST_FRAME>@Image1 <LAST_FRAME>@Image2] ${wish}\n\nAnimate a smooth transition from the first image to the last image.${target}`
      : `[# Sources <FIRST_FRAME>@Image1] ${wish}\n\nUse this image as the starting frame.${target}`;
  }
  const tags = (count: number, kind: string, name: string) =>
    Array.from({ length: count }, (_, index) => `<${kind}_REF_${index}>@${name}${index + 1}`);
  const references = [
    ...tags(imageCount, 'IMAGE', 'Image'),
    ...tags(videoCount, 'VIDEO', 'Video'),
  ].join(' ');
  if (!references) return `${wish}${target}`;
  return `[# References ${references}] ${wish}\n\nUse the given media as references for video generation. The images should not be used as literal initial frames.${target}`;
}
