/*
 * Prepares one input according to its kind: pictures are converted, source videos are measured but
 * left unchanged, and the rest is shortened.
 */
import type { PreparedVideoInput, VideoInput } from '../../../shared/managed-media/video-inputs.ts';
import { preparePictureForClip } from '../../utils/picture-for-clip.ts';
import { measureClip } from '../library/measure-clip.ts';
import { shortenReferenceVideo } from './reference-video.ts';

/** Converts an input for the managed video models. */
export async function prepareVideoInput({
  type,
  dataUrl,
  isSource,
}: VideoInput): Promise<PreparedVideoInput> {
  // Tested first, so `isSource` makes no difference for a picture.
  if (type === 'image') return { dataUrl: await preparePictureForClip(dataUrl) };
  if (isSource) return { dataUrl, measures: await measureClip(dataUrl) };
  return { dataUrl: await shortenReferenceVideo(dataUrl) };
}
