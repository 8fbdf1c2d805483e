import { open } from 'node:fs/promises';
import { Failure } from '../../../shared/failure.ts';
import { type MediaKind, RECOGNITION_BYTES, recogniseMedia } from '../../../shared/media-types.ts';
import { makePictureUsable, UNREADABLE_PICTURE } from './media-pictures.ts';
import { makeRecordingUsable } from './media-recordings.ts';

/**
 * Media as the window shows them and every service takes them, whatever the file is called: the file
 * itself, or a converted copy in the folder, which the caller removes. Every medium passes here on
 * its way into the library, and what was there before on its way out to a service.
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
