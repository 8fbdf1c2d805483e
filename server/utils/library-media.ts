import { realpath, stat } from 'node:fs/promises';
import { join, relative, resolve, sep } from 'node:path';

/** The folders whose files may be shown. Database, projects and accounts lie beside them. */
const MEDIA_FOLDERS = ['images', 'videos', 'audios', 'assets'];

/**
 * The real path of the media file at this path of the library; nothing for a missing file, and
 * nothing for one that lies outside its media folder, be it by `..` or by a link.
 */
export async function findLibraryMedia(libraryDir: string, path: string) {
  const written = resolve(libraryDir, path);
  const [folder = ''] = relative(libraryDir, written).split(sep);
  if (!MEDIA_FOLDERS.includes(folder)) return undefined;
  try {
    const root = await realpath(join(libraryDir, folder));
    const file = await realpath(written);
    return file.startsWith(root + sep) && (await stat(file)).isFile() ? file : undefined;
  } catch {
    return undefined;
  }
}
