import { open } from 'node:fs/promises';
import { Failure } from '../../../shared/failure.ts';
import { type MediaKind, RECOGNITION_BYTES, recogniseMedia } from '../../../shared/media-types.ts';
import { makePictureUsable, UNREADABLE_PICTURE } from './media-pictures.ts';
import { makeRecordingUsable } from './media-recordings.ts';

/**
 * Converts a file to a format that the window and all providers accept. Returns the file itself if
 * it is fine, or else a converted copy in `folder`, which the caller has to delete. All media pass
 * through here when they enter the library, and again before they are sent to a provider, since
 * older versions stored them unconverted.
 */
export async function makeUsable(wanted: MediaKind | undefined, source: string, folder: string) {
  const format = await recogniseFile(source);
  const kind = wanted ?? format?.kind ?? 'image';
  if (kind !== 'image') return makeRecordingUsable(kind, source, folder, format);
  if (format?.kind === 'image') return makePictureUsable(source, folder, format);
  throw new Failure(UNREADABLE_PICTURE);
}

export async function recogniseFile(path: string) {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(RECOGNITION_BYTES) });
    return recogniseMedia(buffer.subarray(0, bytesRead));
  } finally {
    await file.close();
  }
}
