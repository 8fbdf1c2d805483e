/*
 * Turns a media request into the parts of a video interaction: the task with its media, the output
 * format and the JSON body. planOmniTask takes the first case that fits: a source video to edit or
 * extend, then references, then frames, then the prompt alone. The chosen task decides which
 * fields omniFormat sends, and omniBody expects the media already read into base64.
 */
import type { InputMedia } from './data-urls.ts';
import type { ManagedMediaRequest } from './request.ts';

const MOST_REFERENCE_IMAGES = 10;
const MOST_REFERENCE_VIDEOS = 3;
const DEFAULT_SECONDS = 8;

const RESOLUTIONS: Record<string, string[]> = {
  'morlavex-gemini-omni-1.1': ['360p', '720p', '1080p', '4k'],
};

export type OmniTask =
  'edit' | 'extend' | 'reference_to_video' | 'image_to_video' | 'text_to_video';

interface MediaInput {
  type: 'image' | 'video';
  value: string;
}

/** What the request asks for, and the media that go with it, in their order. */
export function planOmniTask(request: ManagedMediaRequest): {
  task: OmniTask;
  inputs: MediaInput[];
} {
  const [startFrame] = request.imageBase64;
  const [endFrame] = request.lastFrameBase64;
  // This comes before the look at the mode, so an end frame alone is refused for an edit as well.
  if (endFrame && !startFrame) {
    throw new Error('Video Omni interpolation requires a start frame and an end frame.');
  }
  const image = (value: string): MediaInput => ({ type: 'image', value });
  const video = (value: string): MediaInput => ({ type: 'video', value });

  const source = { 'video-edit': 'edit', extend: 'extend' } as const;
  // The mode is free text from the request; hasOwn keeps a word like 'constructor' from matching
  // an inherited property.
  if (Object.hasOwn(source, request.videoMode)) {
    const task = source[request.videoMode as keyof typeof source];
    const [sourceVideo] = request.motionReferenceUrl;
    if (!sourceVideo) throw new Error(`Video Omni ${task} requires one source video.`);
    return { task, inputs: [video(sourceVideo)] };
  }
  const references = [
    ...request.referenceImages.slice(0, MOST_REFERENCE_IMAGES).map(image),
    ...request.referenceVideos.slice(0, MOST_REFERENCE_VIDEOS).map(video),
  ];
  // References win over frames: a request with both sends no start or end frame.
  if (references.length > 0) return { task: 'reference_to_video', inputs: references };
  const frames = [startFrame, endFrame].filter((frame) => frame !== undefined);
  return { task: startFrame ? 'image_to_video' : 'text_to_video', inputs: frames.map(image) };
}

export function omniFormat(
  modelId: string,
  task: OmniTask,
  {
    resolution,
    aspectRatio,
    duration,
  }: Pick<ManagedMediaRequest, 'resolution' | 'aspectRatio' | 'duration'>,
) {
  // '4K' becomes '4k' and matches the list; a model without a list gets 720p.
  const wanted = resolution.toLowerCase();
  // 0 means that no duration was named and gives 8 seconds; 2 becomes 3 and 15 becomes 10.
  const seconds = Math.min(10, Math.max(3, duration || DEFAULT_SECONDS));
  // An edit sends neither shape nor duration; an extension leaves out the shape but still says how
  // many seconds.
  const keepsShape = task === 'edit' || task === 'extend';
  return {
    type: 'video',
    delivery: 'inline',
    resolution: RESOLUTIONS[modelId]?.includes(wanted) ? wanted : '720p',
    ...(!keepsShape && { aspect_ratio: aspectRatio === '9:16' ? '9:16' : '16:9' }),
    ...(task !== 'edit' && { duration: `${seconds}s` }),
  };
}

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
