/*
 * Turns a parsed video request into the body of an interaction, in steps that build on each other.
 * The plan picks the task and its inputs, the format depends on that task, and the body joins both
 * with the media, which the caller has loaded in between. Nothing here sends a request, so an
 * impossible plan throws before anything is paid.
 */
import { clamp } from '../clamp.ts';
import type { VideoGenerationRequest } from '../generation-requests.ts';
import { MORLAVEX_VIDEO_OMNI_MODEL } from '../morlavex-managed-models.ts';
import { findOptionIgnoringCase } from '../options.ts';
import {
  findVideoModel,
  getVideoReferenceImageLimit,
  getVideoReferenceVideoLimit,
} from '../providers.ts';
import type { InputMedia } from './data-urls.ts';

/** The model whose limits are used. The other version has the same ones. */
const { id: OMNI } = MORLAVEX_VIDEO_OMNI_MODEL;
const DEFAULT_SECONDS = 8;

export type OmniTask =
  'edit' | 'extend' | 'reference_to_video' | 'image_to_video' | 'text_to_video';

interface MediaInput {
  type: 'image' | 'video';
  value: string;
}

/** The kind of task for a request, and its input media in order. */
export function planOmniTask(request: VideoGenerationRequest): {
  task: OmniTask;
  inputs: MediaInput[];
} {
  const { imageBase64: startFrame, lastFrameBase64: endFrame, videoMode = '' } = request;
  const { referenceImages = [], referenceVideos = [], motionReferenceUrl } = request;
  // This check comes before the mode is looked at, so a lone end frame is refused even for an
  // edit.
  if (endFrame && !startFrame) {
    throw new Error('Video Omni interpolation requires a start frame and an end frame.');
  }
  const image = (value: string): MediaInput => ({ type: 'image', value });
  const video = (value: string): MediaInput => ({ type: 'video', value });

  const source = { 'video-edit': 'edit', extend: 'extend' } as const;
  // Only own keys count, so a mode such as `toString` can't match an inherited property. A source
  // task ignores all frames and references.
  if (Object.hasOwn(source, videoMode)) {
    const task = source[videoMode as keyof typeof source];
    if (!motionReferenceUrl) throw new Error(`Video Omni ${task} requires one source video.`);
    return { task, inputs: [video(motionReferenceUrl)] };
  }
  const references = [
    ...referenceImages.slice(0, getVideoReferenceImageLimit(OMNI)).map(image),
    ...referenceVideos.slice(0, getVideoReferenceVideoLimit(OMNI)).map(video),
  ];
  // References win over frames: with a single one, the start and end frame are dropped.
  if (references.length > 0) return { task: 'reference_to_video', inputs: references };
  const frames = [startFrame, endFrame].filter((frame) => frame !== undefined);
  return { task: startFrame ? 'image_to_video' : 'text_to_video', inputs: frames.map(image) };
}

export function omniFormat(
  modelId: string,
  task: OmniTask,
  {
    resolution = '',
    aspectRatio,
    duration,
  }: Pick<VideoGenerationRequest, 'resolution' | 'aspectRatio' | 'duration'>,
) {
  const wanted = resolution.trim().toLowerCase();
  // A resolution that the model doesn't offer becomes 720p without an error.
  const isOffered = findOptionIgnoringCase(wanted, findVideoModel(modelId)?.resolutions);
  // A missing or zero duration becomes 8 before the limits apply, while 12 becomes 10 and 2
  // becomes 3.
  const seconds = clamp(duration || DEFAULT_SECONDS, 3, 10);
  const keepsShape = task === 'edit' || task === 'extend';
  return {
    type: 'video',
    delivery: 'inline',
    resolution: isOffered ? wanted : '720p',
    ...(!keepsShape && { aspect_ratio: aspectRatio === '9:16' ? '9:16' : '16:9' }),
    ...(task !== 'edit' && { duration: `${seconds}s` }),
  };
}

/**
 * The media keep the order of the plan and come before the prompt. Since the task runs in the
 * background, the answer may hold no clip yet, and the caller has to poll by its id.
 */
export const omniBody = (
  model: string,
  prompt: string,
  task: OmniTask,
  format: object,
  media: (InputMedia & { type: string })[],
) => ({
  model,
  input: [
    ...media.map(({ type, base64, mediaType }) => ({ type, data: base64, mime_type: mediaType })),
    { type: 'text', text: prompt },
  ],
  response_format: [format],
  generation_config: { video_config: { task } },
  background: true,
  store: true,
});
