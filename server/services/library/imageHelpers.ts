import { readFileSync } from 'node:fs';
import { messageOf } from '../../../shared/failure.ts';
import type { MediaKind } from '../../../shared/media-types.ts';
import { decodeMedia, isBase64, readDataUrl } from '../../utils/data-url.ts';
import { openPicture } from '../../utils/pictures.ts';
import { resolveLibraryFilePath, saveBufferToFile } from './library-paths.ts';
import { isTooLarge, readForProvider } from './media-for-services.ts';

export { resolveLibraryFilePath, saveBufferToFile };

/**
 * Converts an input to a data URL in a format that providers accept. The input may be a data URL,
 * plain base64 or a library address, also of a video or sound. Null when it can't be read. Throws
 * when it is too large to be sent.
 */
export function resolveImageToBase64(input: unknown): Promise<string | null> {
  const value = String(input || '').trim();
  const isBare = value.length > 100 && isBase64(value);
  return toServiceMedia(isBare ? `data:image/png;base64,${value}` : value);
}

/** The same for an input of one kind. Null also when it is of another kind. */
export const resolveMediaToBase64 = (input: unknown, kind: MediaKind): Promise<string | null> =>
  toServiceMedia(String(input || '').trim(), kind);

async function toServiceMedia(value: string, kind?: MediaKind) {
  if (!value) return null;
  try {
    const source = value.startsWith('data:') ? readDataUrl(value) : resolveLibraryFilePath(value);
    if (!source) throw new Error('The library has no such media');
    const { mediaType, bytes } = await readForProvider(source, kind);
    return `data:${mediaType};base64,${bytes.toString('base64')}`;
  } catch (error) {
    if (isTooLarge(error)) throw error;
    console.warn('Could not resolve media to base64:', value.slice(0, 100), messageOf(error));
    return null;
  }
}

/** The base64 text of a data URL. Any other text is returned unchanged. */
export function extractRawBase64(dataUrl: string | null | undefined): string | null {
  return dataUrl ? dataUrl.replace(/^data:[^;]+;base64,/, '') : null;
}

/** Whether the data URL contains a picture that can be decoded. */
export async function isValidImageDataUrl(dataUrl: unknown): Promise<boolean> {
  if (typeof dataUrl !== 'string' || !dataUrl.startsWith('data:image/')) return false;
  try {
    const { width, height } = await (await openPicture(bytesOf(dataUrl))).metadata();
    return Boolean(width && height);
  } catch {
    return false;
  }
}

const bytesOf = (dataUrl: string) => Buffer.from(extractRawBase64(dataUrl) ?? '', 'base64');

/** The bytes of a picture, from a data URL or from a file of the library. */
export function imageInputToBuffer(input: string): Buffer | null {
  if (input?.startsWith('data:image/')) return bytesOf(input);
  const path = resolveLibraryFilePath(input);
  return path ? readFileSync(path) : null;
}

export const isAutoAspectRatio = (aspectRatio: unknown): boolean =>
  !aspectRatio || String(aspectRatio).trim().toLowerCase() === 'auto';

/**
 * Saves an inline picture or video in the library and returns its address. Any other value is
 * returned unchanged.
 */
export function saveBase64ToFile<Value>(value: Value, imagesDir: string, videosDir: string) {
  const media = decodeMedia(value, ['image/gif']);
  if (!media) return value;
  const { family, bytes, extension, size } = media;
  const { url, filename } =
    family === 'image'
      ? saveBufferToFile(bytes, imagesDir, 'wf_img', extension)
      : saveBufferToFile(bytes, videosDir, 'wf_vid', extension);
  console.log(`  Workflow sanitize: saved ${family} ${filename} (${size})`);
  return url;
}
