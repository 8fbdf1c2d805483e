/*
 * Translates an order into the path and input of one Pika operation. The model's table lists the
 * operations, and the chosen one names the fields it accepts. `valuesOf` offers each setting under
 * many names, `ownWords` corrects those that a model spells differently, and the field list then
 * picks what is sent. The finished input is checked last, since the refusals depend on what was
 * really picked.
 */
import { Failure } from '../../../shared/failure.ts';
import { type Fields, lookUp, lowerCaseOf } from '../../../shared/fields.ts';
import { characterOrientationFor } from '../providers/character-orientation.ts';
import { chooseOperation } from './choose-operation.ts';
import { type PikaMedia, type PikaOrder, sortMedia } from './media.ts';
import { PIKA_IMAGE_MODELS, PIKA_VIDEO_MODELS } from './operations.ts';
import { refusePikaOrder } from './refusals.ts';

/**
 * The request for an order. Throws for orders that Pika would refuse, before they cost anything.
 */
export function buildPikaRequest(order: PikaOrder): { operationPath: string; input: Fields } {
  const id = lowerCaseOf(order.modelId);
  const model = lookUp(PIKA_IMAGE_MODELS, id) ?? lookUp(PIKA_VIDEO_MODELS, id);
  if (!model) throw new Failure(`Unsupported Pika model: ${order.modelId}`, { statusCode: 400 });
  const media = sortMedia(order);
  const operation = chooseOperation(id, model, order, media);
  // `chooseOperation` must return an operation that this model has, or this line fails.
  const { path, fields } = model[operation]!;
  // The model's own spelling is spread last, so that it replaces the general value. An undefined
  // there replaces it too, and the field is then left out.
  const values = { ...valuesOf(id, order, media), ...ownWords(id, operation, order) };
  const given = fields.map((field) => [field, values[field]] as const);
  const input = Object.fromEntries(given.filter(([, value]) => isFilled(value)));
  // Runs after the filtering, so that media for which the operation has no field are noticed.
  refusePikaOrder({ id, operation, fields, input, media });
  return { operationPath: path, input };
}

/** Whether a field is sent. `false` and 0 are sent, empty values aren't. */
const isFilled = (value: unknown) =>
  value !== undefined && value !== null && value !== '' && (value as unknown[]).length !== 0;

/** All settings of an order, each under all the names that Pika's operations have for it. */
function valuesOf(id: string, order: PikaOrder, media: PikaMedia): Fields {
  const { first, last, images, clip, videos, audios } = media;
  const { prompt, aspectRatio, resolution, duration, generateAudio } = order;
  // Stands in for the image list when no images are connected, so an operation that takes only a
  // list still gets the frames.
  const frames = [first, last].filter(Boolean);
  return {
    prompt,
    duration,
    resolution,
    ratio: aspectRatio,
    aspect_ratio: aspectRatio,
    num_images: order.variations,
    quality: order.imageQuality,
    ...(order.transparentBackground && { background: 'transparent', output_format: 'png' }),
    generate_audio: generateAudio,
    audio: soundOf(id, generateAudio),
    character_orientation: id.endsWith('-motion-control')
      ? characterOrientationFor(order.sourceMeasures?.seconds)
      : undefined,
    image_url: first,
    first_frame_image: first,
    first_frame_url: first,
    end_image_url: last,
    last_frame_image: last,
    last_frame_url: last,
    image_urls: images.length > 0 ? images : frames,
    reference_image_urls: images,
    video_url: clip,
    start_video_url: clip,
    video_urls: videos,
    reference_video_urls: videos,
    audio_urls: audios,
    reference_audio_urls: audios,
    keyframes: frames.map((frame) => ({ image_url: frame })),
    contents: [
      ...(prompt ? [{ type: 'prompt', prompt }] : []),
      ...(images.length > 0 ? images : frames).map((url) => ({ type: 'image', url })),
      ...videos.map((url) => ({ type: 'video', url })),
    ],
  };
}

/**
 * Wan takes a boolean and has sound unless it is declined. For the others an unset choice sends
 * nothing, and a set one becomes a word.
 */
function soundOf(id: string, isWanted?: boolean) {
  if (id.startsWith('pika-wan-3')) return isWanted ?? true;
  if (isWanted === undefined) return undefined;
  if (!isWanted) return 'off';
  return id === 'pika-kling-3-motion-control' ? 'original' : 'on';
}

/** The settings that a model writes differently from the others. */
function ownWords(id: string, operation: string, order: PikaOrder): Fields {
  const { resolution, aspectRatio, duration, videoMode } = order;
  // A missing ratio counts as automatic, as do `auto` and `adaptive` in any case.
  const isAuto = !aspectRatio || /^(?:auto|adaptive)$/i.test(aspectRatio);
  const ratio = isAuto ? 'adaptive' : aspectRatio;
  // Has to come before the `pika-seedance-` prefix below, which also matches this id and would
  // return only the resolution.
  if (id === 'pika-seedance-2-5') {
    return {
      resolution: resolution?.toLowerCase(),
      ratio: operation === 'image-to-video' ? 'adaptive' : ratio,
      // An edited clip keeps its length.
      duration: videoMode === 'video-edit' ? 'auto' : (duration ?? 'auto'),
    };
  }
  if (id.startsWith('pika-wan-3')) {
    return { resolution: resolution?.toLowerCase() ?? '1080p', ratio, duration: duration ?? 5 };
  }
  if (id.startsWith('pika-seedream-')) return { size: resolution ?? '2K' };
  if (id.startsWith('pika-happyhorse-')) return { resolution: resolution?.toUpperCase() };
  if (id.startsWith('pika-seedance-')) return { resolution: resolution?.toLowerCase() };
  // Only the 4K spelling changes; a value like `1080p` passes through as it is.
  if (id.startsWith('pika-veo-')) return { resolution: resolution?.replace('4K', '4k') };
  if (id === 'pika-flux-3-video') return { aspect_ratio: aspectRatio?.replace('Auto', 'auto') };
  // A chosen `16:9` is sent as `16x9`.
  if (id === 'pika-muse-image') return { size: isAuto ? 'auto' : ratio.replace(':', 'x') };
  return {};
}
