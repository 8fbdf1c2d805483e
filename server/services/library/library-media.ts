import { join, relative, resolve, sep } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { isDeviceName } from '../../utils/device-names.ts';
import { findFileInside, findFileInsideSync } from '../../utils/file-inside.ts';

/**
 * The folders whose files may be served. The database, the projects and the accounts are in other
 * folders.
 */
const MEDIA_FOLDERS = ['images', 'videos', 'audios', 'assets'];

/**
 * The real path of a media file of the library. Undefined when it is missing, or when `..` or a
 * link leads out of its media folder.
 */
export async function findLibraryMedia(libraryDir: string, path: string) {
  const place = placeOf(libraryDir, path);
  return place && findFileInside(place.folder, place.file);
}

export async function requireLibraryMedia(libraryDir: string, path: string) {
  const file = await findLibraryMedia(libraryDir, path);
  if (file) return file;
  throw new Failure('The library has no such media.', { code: 'NOT_FOUND', statusCode: 404 });
}

export function findLibraryMediaSync(libraryDir: string, path: string) {
  const place = placeOf(libraryDir, path);
  return place && findFileInsideSync(place.folder, place.file);
}

function placeOf(libraryDir: string, path: string) {
  const names = relative(libraryDir, resolve(libraryDir, path)).split(sep);
  const [folder = ''] = names;
  // Names that begin with a dot are locks, caches and unfinished files.
  const isRefused = (name: string) => name.startsWith('.') || isDeviceName(name);
  if (!MEDIA_FOLDERS.includes(folder) || names.some(isRefused)) return undefined;
  return { folder: join(libraryDir, folder), file: join(libraryDir, ...names) };
}
