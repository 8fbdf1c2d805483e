import { hash, randomInt } from 'node:crypto';
import { accessSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { invalidRequest } from '../../../shared/failure.ts';
import { writeFileAtomic } from '../../utils/files.ts';
import { resolveLibraryDir } from './library-dir.ts';
import { findLibraryMediaSync } from './library-media.ts';

/**
 * The beginnings of library addresses, each with its folder. The last three are from older
 * documents.
 */
const FOLDERS = {
  '/library/': '',
  '/assets/images/': 'images',
  '/assets/videos/': 'videos',
  '/assets/audios/': 'audios',
};

/**
 * The real path of the media file that a library address names, in any of its forms; null for other
 * addresses and missing files. The address must not be percent-encoded.
 */
export function resolveLibraryFilePath(input: unknown): string | null {
  if (typeof input !== 'string' || !input) return null;
  const [path = ''] = (pathOf(input) ?? '').split('?', 1);
  const [prefix, folder] = Object.entries(FOLDERS).find(([start]) => path.startsWith(start)) ?? [];
  if (prefix === undefined || folder === undefined) return null;
  // Chosen at the start. Choosing it again would create an empty one if it has gone meanwhile.
  const given = process.env.LIBRARY_DIR?.trim();
  const libraryDir = given || resolveLibraryDir(join(process.cwd(), 'library'));
  const named = resolve(libraryDir, folder, path.slice(prefix.length));
  return findLibraryMediaSync(libraryDir, named) ?? null;
}

function pathOf(input: string) {
  if (/^https?:\/\//.test(input)) return parseUrl(input, 'Failed to parse URL:')?.pathname;
  if (!input.startsWith('app://')) return input;
  const url = parseUrl(input, 'Failed to parse app URL:');
  return url?.host === 'library' ? `/library/${url.pathname.replace(/^\/+/, '')}` : undefined;
}

function parseUrl(input: string, warning: string) {
  const url = URL.parse(input);
  if (!url) console.warn(warning, input);
  return url;
}

export const randomToken = (length: number) =>
  Array.from({ length }, () => randomInt(36).toString(36)).join('');

/**
 * The id for the result of a provider's task. It depends only on the task, so that a result that is
 * saved a second time after a crash replaces the first file.
 */
export const mediaIdForTask = (taskId: string) => hash('sha256', taskId).slice(0, 20);

/** A name, a path and an address for a new media file. */
export function newMediaFile(folder: string, prefix: string, extension: string, customId?: string) {
  const id = customId || `${prefix}_${Date.now()}_${randomToken(9)}`;
  const filename = `${id}.${extension}`;
  if (/[/\\\0]/.test(filename)) {
    throw invalidRequest('Invalid file name');
  }
  const url = `/library/${basename(resolve(folder))}/${filename}`;
  return { id, path: resolve(folder, filename), url, filename };
}

/**
 * Saves a media file in a folder of the library, which must exist. A file with the same id is
 * replaced.
 */
export function saveBufferToFile(
  bytes: Uint8Array,
  folder: string,
  prefix: string,
  extension: string,
  customId?: string,
) {
  const file = newMediaFile(folder, prefix, extension, customId);
  accessSync(folder);
  writeFileAtomic(file.path, bytes);
  return file;
}
