import { join, relative, resolve, sep } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { isDeviceName } from '../../utils/device-names.ts';
import { findFileInside, findFileInsideSync } from '../../utils/file-inside.ts';

/** The folders whose files may be shown. Database, projects and accounts lie beside them. */
const MEDIA_FOLDERS = ['images', 'videos', 'audios', 'assets'];

/**
 * The real path of the media file at this path of the library; nothing for a missing file, and
 * nothing for one that lies outside its media folder, be it by `..` or by a link.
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
  // Names that begin with a dot are the library's own: locks, caches, unfinished files.
  const isRefused = (name: string) => name.startsWith('.') || isDeviceName(name);
  if (!MEDIA_FOLDERS.includes(folder) || names.some(isRefused)) return undefined;
  return { folder: join(libraryDir, folder), file: join(libraryDir, ...names) };
}
