import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { Failure } from '../../../shared/failure.ts';
import { type MediaKind, RECOGNITION_BYTES, recogniseMedia } from '../../../shared/media-types.ts';

const SMALLEST = 4;
/**
 * Refuses links, and doesn't wait for data when the file is a pipe. Windows has neither flag, and
 * only administrators may make links there.
 */
const SAFE_READ_FLAGS =
  constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
/** Formats that the providers don't accept. */
const UNSUPPORTED = ['image/bmp', 'image/svg+xml', 'image/tiff'];

export interface MediaFile {
  handle: FileHandle;
  size: number;
  mimeType: string;
  extension: string;
}

/** Opens a media file and checks its kind by its content. Later reads use the same open file. */
export async function openMedia(
  path: string,
  kind: MediaKind,
  largest: number,
): Promise<MediaFile> {
  const handle = await open(path, SAFE_READ_FLAGS);
  try {
    const found = await handle.stat();
    if (!found.isFile() || found.size < SMALLEST || found.size > largest) {
      throw new Failure('Media must be a regular file within the size limit.');
    }
    const start = Buffer.alloc(RECOGNITION_BYTES);
    const { bytesRead } = await handle.read(start, 0, RECOGNITION_BYTES, 0);
    const format = recogniseMedia(start.subarray(0, bytesRead));
    const [mimeType = ''] = format?.mimeTypes ?? [];
    if (!format || UNSUPPORTED.includes(mimeType)) {
      throw new Failure('The file is not a supported image, video, or audio file.');
    }
    if (format.kind !== kind) throw new Failure(`Expected ${kind} media.`);
    return { handle, size: found.size, mimeType, extension: `.${format.extensions[0]}` };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

export async function hashFile(path: string, largest: number) {
  const handle = await open(path, SAFE_READ_FLAGS);
  try {
    const found = await handle.stat();
    if (!found.isFile() || found.size > largest) {
      throw new Failure('The output path must be a regular media file within the size limit.');
    }
    return await hashOpenFile(handle);
  } finally {
    await handle.close();
  }
}

/** The hash of the whole file, or of its first bytes. */
export async function hashOpenFile(handle: FileHandle, length = Number.POSITIVE_INFINITY) {
  const hash = createHash('sha256');
  const range = { start: 0, end: length - 1, autoClose: false };
  for await (const part of length > 0 ? handle.createReadStream(range) : []) {
    hash.update(part);
  }
  return hash.digest('hex');
}
