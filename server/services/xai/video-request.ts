/*
 * Builds the path and body of a video order but sends nothing. The mode leads to an edit, an
 * extension or a new generation, each with its own path. Combinations that the latest model can't
 * handle throw before a body is built, whereas unknown sizes, ratios and durations are silently
 * replaced.
 */
import { clamp } from '../../../shared/clamp.ts';
import { Failure } from '../../../shared/failure.ts';
import { findVideoModel, getVideoReferenceImageLimit } from '../../../shared/providers.ts';
import type { VideoAdapterRequest } from '../providers/provider-adapter.ts';

export type XaiVideoMode =
  'text-to-video' | 'image-to-video' | 'reference-to-video' | 'edit-video' | 'extend-video';

/** The inputs of a video request. `motionReferenceUrl` is the video to edit or extend. */
export type XaiVideoInputs = Partial<VideoAdapterRequest> & { mode?: XaiVideoMode };

const LATEST_MODEL = 'grok-imagine-video-1.5';
const LATEST_MODELS = [LATEST_MODEL, 'grok-imagine-video-1.5-preview'];
/**
 * This runs on import, so the import itself fails if the shared list has no entry for this model.
 */
const { aspectRatios, resolutions } = findVideoModel(LATEST_MODEL)!;
export const XAI_VIDEO_ASPECT_RATIOS: readonly string[] = aspectRatios;
const DEFAULT_SECONDS = 6;

/**
 * The path and the body of a video request. Throws for combinations that the model doesn't support.
 */
export function toXaiVideoRequest({
  prompt,
  imageBase64,
  motionReferenceUrl,
  aspectRatio = '',
  resolution = '',
  duration,
  modelId = LATEST_MODEL,
  mode = 'text-to-video',
  ...inputs
}: XaiVideoInputs): { path: string; body: object } {
  // Empty entries are removed before the cut and before the checks below, so a list of empty texts
  // counts as no references.
  const references = (inputs.referenceImages ?? [])
    .filter(Boolean)
    .slice(0, getVideoReferenceImageLimit(LATEST_MODEL));
  // Both latest names are ordered as `LATEST_MODEL`. Another model keeps its name and skips the
  // refusals.
  const isLatest = LATEST_MODELS.includes(modelId);
  if (isLatest) refuseCombination(mode, Boolean(imageBase64), references.length > 0);
  const order = { model: isLatest ? LATEST_MODEL : modelId, prompt: prompt ?? '' };
  const video = { url: motionReferenceUrl };

  if (mode === 'edit-video') {
    if (!motionReferenceUrl) throw new Failure('xAI video edit requires a source video.');
    return { path: '/videos/edits', body: { ...order, video } };
  }
  if (mode === 'extend-video') {
    if (!motionReferenceUrl) throw new Failure('xAI video extension requires a source video.');
    const body = { ...order, video, duration: secondsFrom(duration, 2, 10) };
    return { path: '/videos/extensions', body };
  }

  const size = resolution.trim().toLowerCase();
  // " 1080P " is recognized as "1080p", while "4k" becomes "720p". With references, "1080p" is
  // lowered to "720p" further down.
  const known = resolutions.includes(size) ? size : '720p';
  const hasReferences = references.length > 0;
  // A model that skipped the refusals may have both a frame and references. The references are
  // then sent and the frame is left out.
  return {
    path: '/videos/generations',
    body: {
      ...order,
      duration: secondsFrom(duration, 1, 15),
      aspect_ratio: XAI_VIDEO_ASPECT_RATIOS.includes(aspectRatio) ? aspectRatio : '16:9',
      resolution: hasReferences && known === '1080p' ? '720p' : known,
      ...(hasReferences
        ? { reference_images: references.map((url) => ({ url })) }
        : imageBase64 && { image: { url: imageBase64 } }),
    },
  };
}

function refuseCombination(mode: XaiVideoMode, hasImage: boolean, hasReferences: boolean) {
  const fail = (reason: string) => new Failure(`${LATEST_MODEL} ${reason}`);
  // This has to come before the missing video is noticed, so that the user isn't asked for a video
  // that the model couldn't use.
  if (mode === 'edit-video' || mode === 'extend-video') {
    throw fail('does not support native video editing or extension in Morlavex.');
  }
  // The pair is refused in every mode that gets this far, while the two checks below concern only
  // their own mode.
  if (hasImage && hasReferences) {
    throw fail('cannot combine a starting image with reference images.');
  }
  if (mode === 'image-to-video' && !hasImage) {
    throw fail('image-to-video requires an image input.');
  }
  if (mode === 'reference-to-video' && !hasReferences) {
    throw fail('reference-to-video requires at least one reference image.');
  }
}

function secondsFrom(duration: number | undefined, least: number, most: number) {
  // Undefined, 0 and NaN are all falsy and become 6 here. Rounding comes before the limits, so 0.4
  // becomes 0 and is then raised to the least value.
  const seconds = Math.round(Number(duration || DEFAULT_SECONDS));
  // Infinity gets past the default above and is caught here, giving 6 and not the longest
  // duration.
  return Number.isFinite(seconds) ? clamp(seconds, least, most) : DEFAULT_SECONDS;
}
