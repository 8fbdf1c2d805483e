import { Failure } from '../../../shared/failure.ts';
import type { PikaMedia, PikaOrder } from './media.ts';
import type { PikaModel } from './operations.ts';

/** Pika's operation for each video mode. */
const OPERATIONS: Record<string, string> = {
  'frame-to-frame': 'image-to-video',
  extend: 'image-to-video',
  reference: 'reference-to-video',
  'video-edit': 'video-to-video',
  'motion-control': 'motion-control',
};

/** Chooses the model's operation for an order. */
export function chooseOperation(
  id: string,
  model: PikaModel,
  order: PikaOrder,
  media: PikaMedia,
): string {
  if (model['omni-video']) return 'omni-video';
  const { clip } = media;
  const mode = order.videoMode === 'standard' ? undefined : order.videoMode;
  const extendsClip = mode === 'extend' && clip && model['video-extension'];
  const wanted = extendsClip
    ? 'video-extension'
    : mode
      ? (OPERATIONS[mode] ?? mode)
      : guessOperation(model, media);
  const operation = takeNearest(id, model, wanted, clip);
  if (model[operation]) return operation;
  throw new Failure(`${id} does not support ${mode ?? operation} through Pika.`, {
    statusCode: 400,
  });
}

/**
 * The operation for an order without a mode. References are checked first, since one of them could
 * also be taken for the first frame.
 */
function guessOperation(model: PikaModel, { first, last, images, clip, audios }: PikaMedia) {
  if (model['text-to-image']) return images.length > 0 ? 'image-to-image' : 'text-to-image';
  if (model['motion-control']) return 'motion-control';
  if (clip && model['video-extension']) return 'video-extension';
  if (clip && images.length === 0 && model['video-to-video']) return 'video-to-video';
  if (clip || images.length > 0 || audios.length > 0) return 'reference-to-video';
  return first || last ? 'image-to-video' : 'text-to-video';
}

/**
 * Replaces an operation that the model doesn't have by one that does the same under another name.
 */
function takeNearest(id: string, model: PikaModel, wanted: string, clip: string | undefined) {
  const worksOnClip = clip !== undefined && model['reference-to-video'] !== undefined;
  if (worksOnClip && id === 'pika-seedance-2-5' && wanted === 'image-to-video') {
    return 'reference-to-video';
  }
  if (model[wanted]) return wanted;
  if (worksOnClip && wanted === 'video-to-video') return 'reference-to-video';
  const takesReferences = model['text-to-video']?.fields.includes('reference_image_urls');
  return takesReferences && wanted === 'reference-to-video' ? 'text-to-video' : wanted;
}
