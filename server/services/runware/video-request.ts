/*
 * Turns a video order into the body of a Runware task, or throws when the model is unknown or the
 * order breaks one of its limits. The model's table entry is looked up first, then the media are
 * sorted into a source clip, images, videos and sounds. The same sorted media feed the check and
 * then the choice of inputs and size, so that choice can rely on combinations that were ruled out
 * before it. Nothing is sent from here; the caller spreads the result into its task.
 */
import { clamp } from '../../../shared/clamp.ts';
import { Failure } from '../../../shared/failure.ts';
import { lookUp, lowerCaseOf, textOf } from '../../../shared/fields.ts';
import {
  findVideoModel,
  getVideoReferenceAudioLimit,
  getVideoReferenceImageLimit,
  getVideoReferenceTotalLimit,
  getVideoReferenceVideoLimit,
} from '../../../shared/providers.ts';
import { getClosestSupportedAspectRatio } from '../providers/aspect-ratio.ts';
import type { Order, VideoAdapterRequest } from '../providers/provider-adapter.ts';
import { sortReferences } from '../providers/references.ts';
import { sizeFor } from './sizes.ts';
import { RUNWARE_VIDEO_MODELS, type RunwareVideoModel } from './video-models.ts';

type VideoOrder = Order<VideoAdapterRequest>;

/**
 * In these modes the clip is the video to work on. In other modes it is passed along as a
 * reference.
 */
const GOES_ON_FROM_CLIP = ['video-edit', 'extend', 'i2v-extend'];
/** The models that accept sounds as their only reference media. */
const TAKES_SOUND_ALONE = /wan-3|seedance-2-5/;
/** A model that makes only smaller videos when reference media are used. */
const SMALL_WITH_REFERENCES = 'runware-grok-imagine-video-1-5';

/**
 * The task for a video. Throws for requests that Runware would refuse, before they cost anything.
 */
export function toRunwareVideoTask(request: VideoOrder) {
  const id = lowerCaseOf(request.modelId);
  const entry = lookUp(RUNWARE_VIDEO_MODELS, id);
  if (!entry) throw new Failure(`Unsupported Runware video model: ${request.modelId}`);
  const { model, hasSound, isDraft } = entry;
  // The final video of a draft takes all its settings from the draft.
  if (request.draftId) return { model, inputs: { draftCache: request.draftId } };
  // A request with a draft id has returned by now, so the checks below apply only to new videos.
  const media = sortMedia(request, entry);
  const refusal = refuse(id, request, media, entry);
  if (refusal) throw new Failure(`${id} ${refusal}`);
  // Only an explicit `false` turns the sound off. A missing value counts as true.
  const audio = request.generateAudio !== false;
  // The spread of `inputsAndSize` must stay last, because for some source clips it carries a
  // `duration` that has to replace the number set above it.
  return {
    model,
    positivePrompt: request.prompt ?? '',
    duration: durationOf(id, entry, request.duration),
    outputType: 'URL',
    outputFormat: 'MP4',
    ...(hasSound && { settings: { audio, ...(isDraft && { draft: true }) } }),
    ...inputsAndSize(id, request, media, entry),
  };
}

/**
 * The input media after sorting. `source` is the clip to edit or extend. It isn't repeated in
 * `videos`, so it doesn't count toward the reference limits.
 */
interface Media {
  source?: string;
  images: string[];
  videos: string[];
  audios: string[];
}

/**
 * Sorts the input media. For a model without a field for the clip to edit or extend, the clip
 * becomes a reference.
 */
function sortMedia(request: VideoOrder, { supportsSourceVideo }: RunwareVideoModel): Media {
  const { motionReferenceUrl: clip, videoMode = '' } = request;
  const { videos, ...references } = sortReferences(request);
  if (!clip) return { ...references, videos };
  // The clip may also be listed among the references, so it is taken out first and then placed
  // once. With clip A and videos [A, B], the result is either source A with videos [B], or no
  // source and videos [A, B].
  const others = videos.filter((video) => video !== clip);
  return supportsSourceVideo && GOES_ON_FROM_CLIP.includes(videoMode)
    ? { ...references, source: clip, videos: others }
    : { ...references, videos: [clip, ...others] };
}

/**
 * Returns the text of the first rule that the order breaks, or undefined if it breaks none. The
 * order of the rules decides which message is shown: a model without reference images is told so
 * before the next rule could say "at most 0". The caller puts the model id in front of the text.
 */
function refuse(
  id: string,
  { prompt = '', imageBase64: first, lastFrameBase64: last }: VideoOrder,
  { source, images, videos, audios }: Media,
  { maxPromptLength = Number.POSITIVE_INFINITY }: RunwareVideoModel,
) {
  const { supportsImageToVideo, supportsMultiImage } = findVideoModel(id)!;
  const mostImages = getVideoReferenceImageLimit(id);
  // `inputsAndSize` sends only the first video for flux-3 models, so a second one is refused here
  // instead of being dropped.
  const mostVideos = id.includes('flux-3') ? 1 : getVideoReferenceVideoLimit(id);
  const mostAudios = getVideoReferenceAudioLimit(id);
  // A total limit of 0 means that there is no limit on the total. For the separate kinds, 0 allows
  // none.
  const most = getVideoReferenceTotalLimit(id) || Number.POSITIVE_INFINITY;
  const count = images.length + videos.length + audios.length;
  const hasFrames = Boolean(first || last);
  const reasons: [boolean, string][] = [
    [prompt.length > maxPromptLength, `prompt must be ${maxPromptLength} characters or fewer.`],
    [images.length > 0 && mostImages === 0, 'does not support reference-image video generation.'],
    [images.length > mostImages, `supports at most ${mostImages} reference images.`],
    [videos.length > mostVideos, `supports at most ${mostVideos} reference videos.`],
    [audios.length > mostAudios, `supports at most ${mostAudios} reference audios.`],
    [count > most, `supports at most ${most} total references.`],
    [count > 0 && hasFrames, 'cannot combine frame images with reference media.'],
    [
      audios.length > 0 && count === audios.length && !TAKES_SOUND_ALONE.test(id),
      'requires an image or video when using audio references.',
    ],
    [
      Boolean(source) && (hasFrames || count > 0),
      'cannot combine a source video with frame images or reference media.',
    ],
    [
      Boolean(first) && !supportsImageToVideo,
      'does not support first-frame image-to-video generation.',
    ],
    [Boolean(last) && !supportsMultiImage, 'does not support first/last-frame video generation.'],
  ];
  return reasons.find(([applies]) => applies)?.[1];
}

/**
 * Chooses the inputs and, along with them, how the size is stated. The branches run in a fixed
 * order: source clip, flux-3 clip, frames, then references or plain text. `refuse` has already
 * excluded a source clip or frames together with references, so the early returns for those two
 * leave no references behind.
 */
function inputsAndSize(
  id: string,
  request: VideoOrder,
  { source, images, videos, audios }: Media,
  { sizes, words = {}, aspectRatio = '16:9', ...entry }: RunwareVideoModel,
) {
  const { imageBase64: first, lastFrameBase64: last, videoMode } = request;
  const { aspectRatios } = findVideoModel(id)!;
  const wanted = textOf(request.aspectRatio);
  const isAuto = /^(?:auto|adaptive)$/i.test(wanted);
  const given = lowerCaseOf(request.resolution);
  // One model drops from 1080p to 720p as soon as an image is used as a reference. Otherwise a
  // resolution that the table lacks becomes its first key, so the order of the keys in `sizes`
  // matters.
  const isSmaller = id === SMALL_WITH_REFERENCES && images.length > 0 && given === '1080p';
  const key = isSmaller ? '720p' : Object.hasOwn(sizes, given) ? given : Object.keys(sizes)[0]!;
  // Only one of resolution and size may be sent: Runware refuses both together.
  const resolution = { resolution: words[key] ?? key };
  // An automatic ratio, or one that the model doesn't list, becomes the entry's own ratio, or 16:9
  // if the entry has none.
  const ratio = !isAuto && aspectRatios.includes(wanted) ? wanted : aspectRatio;
  const size = sizeFor(sizes[key]!, ratio);

  if (source) {
    // An edited clip keeps its length. Only one model needs to be told so.
    const ownLength = { duration: id === 'runware-seedance-2-5' ? 'auto' : undefined };
    // When the length is kept, the number from `durationOf` is replaced by 'auto' for the one
    // model and by undefined for the others. An extension with a stated duration keeps its number.
    const keepsLength = videoMode === 'video-edit' || request.duration === undefined;
    return { inputs: { video: source }, ...resolution, ...(keepsLength && ownLength) };
  }
  if (id.includes('flux-3') && videos[0]) {
    // The measures of the source, when they are known, pick the closest ratio that the model
    // supports. The requested ratio counts only without them.
    const { width, height } = request.sourceMeasures ?? size;
    const shape = getClosestSupportedAspectRatio(width, height, aspectRatios);
    return { inputs: { video: videos[0] }, ...sizeFor(sizes[key]!, shape) };
  }
  if (first || last) {
    const frameImages = [
      ...(first ? [{ image: first, frame: 'first' }] : []),
      ...(last ? [{ image: last, frame: 'last' }] : []),
    ];
    // With frames no width and height are sent, so the requested ratio has no effect. An entry
    // with `framesAlone` sends no resolution either.
    return { inputs: { frameImages }, ...(!entry.framesAlone && resolution) };
  }
  const references = {
    ...(images.length > 0 && { referenceImages: images }),
    ...(videos.length > 0 && { referenceVideos: videos }),
    ...(audios.length > 0 && { referenceAudios: audios }),
  };
  const hasReferences = Object.keys(references).length > 0;
  // In these two cases only the resolution is sent and the shape is left open. Otherwise the exact
  // size is sent instead.
  const isFree =
    (hasReferences && entry.shapesByReferences) || (isAuto && id === 'runware-seedance-2-5');
  return { ...(isFree ? resolution : size), ...(hasReferences && { inputs: references }) };
}

/**
 * A model that takes any length gets a whole number from 3 to 15, so 2.4 becomes 3 and 20 becomes
 * 15. Other models need an exact match in their list and otherwise get its first entry. A missing
 * duration counts as 5.
 */
function durationOf(id: string, { takesAnyLength }: RunwareVideoModel, wanted = 5) {
  const { durations } = findVideoModel(id)!;
  if (takesAnyLength) return clamp(Math.round(wanted), 3, 15);
  return durations.includes(wanted) ? wanted : durations[0];
}
