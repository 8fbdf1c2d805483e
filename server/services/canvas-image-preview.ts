import { hash, randomUUID } from 'node:crypto';
import { readdir, realpath, rename, rm, stat, unlink } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { CANVAS_IMAGE_PREVIEW_WIDTHS } from '../../shared/canvas-image-preview.ts';
import { decodeAddress } from '../../shared/decode-address.ts';
import { messageOf } from '../../shared/failure.ts';
import { limitConcurrency } from '../../shared/limit-concurrency.ts';
import { isInside } from '../utils/file-inside.ts';
import { makeFolder } from '../utils/files.ts';
import { openPicture } from '../utils/pictures.ts';
import { findLibraryMedia } from './library/library-media.ts';

const CACHE_FOLDER = '.canvas-previews';
const MOST_FILES = 2000;
const MOST_BYTES = 512 * 1024 * 1024;
const PRUNE_AFTER = 64;
/** The most previews made at once, since each needs the memory of a whole decoded picture. */
const MOST_AT_ONCE = 2;
const PREVIEWED_FORMATS = ['avif', 'heif', 'jpeg', 'png', 'tiff', 'webp'];

const underWay = new Map<string, Promise<string | null>>();
const inSlot = limitConcurrency(MOST_AT_ONCE);
let writtenSincePrune = 0;

interface PreviewRequest {
  libraryDir: string;
  sourcePath: string;
  width: number;
}

/**
 * The picture for a URL path of the library, which may be percent-encoded; null for anything else.
 */
export async function resolveCanvasImagePreviewSource(libraryDir: string, requestPath: string) {
  const path = decodeAddress(requestPath) ?? '';
  const names = path.replace(/^\/+/, '').split('/');
  if (!['images', 'assets'].includes(names[0] ?? '') || names.includes('..')) return null;
  if (/[\\\0]/.test(path)) return null;
  return (await findLibraryMedia(libraryDir, names.join('/'))) ?? null;
}

/** The preview's file, or the original file when no preview can be made. */
export async function getPreviewOrOriginal(request: PreviewRequest) {
  try {
    return (await getCanvasImagePreview(request)) ?? request.sourcePath;
  } catch (error) {
    console.warn('[Canvas Preview] Falling back to original:', messageOf(error));
    return request.sourcePath;
  }
}

/**
 * The path of a WebP preview that fits into `width` pixels, or null when the original is small
 * enough or has no preview.
 */
export async function getCanvasImagePreview({ libraryDir, sourcePath, width }: PreviewRequest) {
  if (!CANVAS_IMAGE_PREVIEW_WIDTHS.some((allowed) => allowed === width)) {
    throw new Error(`Unsupported canvas image preview width: ${width}`);
  }
  const [library, source] = await Promise.all([realpath(libraryDir), realpath(sourcePath)]);
  if (!isInside(library, source) || relative(library, source).split(sep).includes(CACHE_FOLDER)) {
    throw new Error('Canvas image preview source is outside the library');
  }
  const { size, mtimeNs } = await stat(source, { bigint: true });
  const key = hash('sha256', [source, size, mtimeNs, width].join('\0'));
  const preview = join(library, CACHE_FOLDER, `${key}.webp`);
  if (await isFilled(preview)) return preview;

  const making =
    underWay.get(preview) ??
    inSlot(() => makePreview(source, preview, width)).finally(() => underWay.delete(preview));
  underWay.set(preview, making);
  return making;
}

const isFilled = (path: string) =>
  stat(path).then(
    (file) => file.isFile() && file.size > 0,
    () => false,
  );

async function makePreview(source: string, preview: string, width: number) {
  // Show as much of a damaged picture as can be read, as browsers do.
  const picture = await openPicture(source, { failOn: 'none' });
  const header = await picture.metadata().catch(() => undefined);
  if (
    !header ||
    !PREVIEWED_FORMATS.includes(header.format) ||
    (header.pages ?? 1) > 1 ||
    Math.max(header.width, header.height) <= width
  ) {
    return null;
  }

  const cache = dirname(preview);
  makeFolder(cache);
  const temporary = `${preview}.${process.pid}.${randomUUID()}.tmp`;
  try {
    await picture
      .autoOrient()
      .resize({ width, height: width, fit: 'inside', withoutEnlargement: true })
      .webp({ quality: 82, effort: 3, smartSubsample: true })
      .toFile(temporary);
    await rename(temporary, preview).catch(async (error) => {
      // The backend and the message process may make the same preview at once, and Windows may
      // refuse to replace it.
      if (!(await isFilled(preview))) throw error;
    });
  } finally {
    await rm(temporary, { force: true }).catch(() => {});
  }

  writtenSincePrune += 1;
  if (writtenSincePrune === PRUNE_AFTER) {
    writtenSincePrune = 0;
    pruneCanvasImagePreviewCache(cache);
  }
  return preview;
}

/**
 * Deletes the oldest previews until there are few enough and they are small enough. Another process
 * may do the same at the same time.
 */
export async function pruneCanvasImagePreviewCache(
  cache: string,
  { maxFiles = MOST_FILES, maxBytes = MOST_BYTES } = {},
) {
  const names = await readdir(cache).catch(() => []);
  const entries = await Promise.all(
    names.map(async (name) => {
      const path = join(cache, name);
      const entry = await stat(path).catch(() => undefined);
      return entry?.isFile() ? [{ path, size: entry.size, time: entry.mtimeMs }] : [];
    }),
  );
  const files = entries.flat().sort((a, b) => a.time - b.time);
  let count = files.length;
  let bytes = files.reduce((sum, { size }) => sum + size, 0);
  for (const { path, size } of files) {
    if (count <= maxFiles && bytes <= maxBytes) return;
    count -= 1;
    await unlink(path).then(
      () => {
        bytes -= size;
      },
      () => {},
    );
  }
}
