import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import { MODEL_INPUT_TYPES } from '../../shared/media-types.ts';
import { resolveLibraryFilePath, saveBufferToFile } from '../services/library-paths.ts';
import { decodeMedia, isBase64, splitDataUrl } from './data-url.ts';

export { resolveLibraryFilePath, saveBufferToFile };

const MEDIA_INPUT_TYPES: Record<string, string> = {
  ...MODEL_INPUT_TYPES,
  '.mov': 'video/quicktime',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.flac': 'audio/flac',
  '.m4a': 'audio/mp4',
  '.ogg': 'audio/ogg',
};

const ALLOWED_TYPES = {
  image: ['image/png', 'image/jpeg', 'image/webp', 'image/gif'],
  video: ['video/mp4', 'video/quicktime', 'video/webm'],
  audio: [
    'audio/mpeg',
    'audio/mp3',
    'audio/wav',
    'audio/x-wav',
    'audio/flac',
    'audio/mp4',
    'audio/ogg',
  ],
};

export type MediaKind = keyof typeof ALLOWED_TYPES;

const extensionOf = (path: string) => extname(path).toLowerCase();
const toDataUrl = (type: string, bytes: Buffer) =>
  `data:${type};base64,${bytes.toString('base64')}`;

/** An image input of any form as a data URL: inline, bare base64 or an address in the library. */
export function resolveImageToBase64(input: unknown): string | null {
  const value = String(input || '').trim();
  if (!value) return null;
  if (value.startsWith('data:')) return value;
  if (value.length > 100 && isBase64(value)) return `data:image/png;base64,${value}`;
  const path = resolveLibraryFilePath(value);
  const bytes = path && readIfThere(path);
  if (bytes) return toDataUrl(MODEL_INPUT_TYPES[extensionOf(path)] ?? 'image/png', bytes);
  console.warn('Could not resolve image to base64:', value.slice(0, 100));
  return null;
}

function readIfThere(path: string) {
  try {
    return readFileSync(path);
  } catch (error) {
    const isGone = (error as NodeJS.ErrnoException).code === 'ENOENT';
    if (isGone) console.warn('File not found for base64 conversion:', path);
    else console.warn('Error resolving file to base64:', error);
    return undefined;
  }
}

/** A media input as a data URL of a type that the kind allows, else null. */
export function resolveMediaToBase64(input: unknown, kind: MediaKind): string | null {
  const value = String(input || '').trim();
  const allowed = Object.hasOwn(ALLOWED_TYPES, kind) ? ALLOWED_TYPES[kind] : [];
  if (!value || allowed.length === 0) return null;
  const inline = splitDataUrl(value);
  if (inline && allowed.includes(inline.type) && isBase64(inline.payload)) return value;
  const path = resolveLibraryFilePath(value);
  if (!path) return null;
  const extension = extensionOf(path);
  const type =
    extension === '.mp4' && kind === 'audio' ? 'audio/mp4' : (MEDIA_INPUT_TYPES[extension] ?? '');
  return allowed.includes(type) ? toDataUrl(type, readFileSync(path)) : null;
}

/** The payload of a data URL; any other text comes back as it is. */
export function extractRawBase64(dataUrl: string | null | undefined): string | null {
  return dataUrl ? dataUrl.replace(/^data:[^;]+;base64,/, '') : null;
}

/** Whether the image decoder can read the picture in a data URL. */
export async function isValidImageDataUrl(dataUrl: unknown): Promise<boolean> {
  if (typeof dataUrl !== 'string' || !dataUrl.startsWith('data:image/')) return false;
  const { default: sharp } = await import('sharp');
  try {
    const { width, height } = await sharp(bytesOf(dataUrl)).metadata();
    return Boolean(width && height);
  } catch {
    return false;
  }
}

const bytesOf = (dataUrl: string) => Buffer.from(extractRawBase64(dataUrl) ?? '', 'base64');

/** The bytes of an inline picture or of a file in the library. */
export function imageInputToBuffer(input: string): Buffer | null {
  if (input?.startsWith('data:image/')) return bytesOf(input);
  const path = resolveLibraryFilePath(input);
  return path ? readFileSync(path) : null;
}

export const isAutoAspectRatio = (aspectRatio: unknown): boolean =>
  !aspectRatio || String(aspectRatio).trim().toLowerCase() === 'auto';

/** Moves an inline picture or video into the library and tells its address, else the value itself. */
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
