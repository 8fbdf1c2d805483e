import { accessSync, constants, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** The subfolders that every library has from its first start. */
const LIBRARY_FOLDERS = [
  'workflows',
  'blueprints',
  'images',
  'videos',
  'audios',
  'assets',
] as const;

/**
 * The library folder: `LIBRARY_DIR`, else the default, else one in the home folder, whichever is
 * the first that can be created, read and written.
 */
export function resolveLibraryDir(defaultDir: string): string {
  const given = process.env.LIBRARY_DIR?.trim() ?? '';
  const candidates = [given, defaultDir, join(homedir(), '.morlavex', 'library')].filter(Boolean);
  const chosen = candidates.find(isUsable);
  if (!chosen) {
    throw new Error(`Unable to find a writable library directory. Tried: ${candidates.join(', ')}`);
  }
  if (given && chosen !== given) {
    console.warn(`[Library] LIBRARY_DIR not writable (${given}); using ${chosen}`);
  }
  return chosen;
}

function isUsable(folder: string) {
  try {
    mkdirSync(folder, { recursive: true });
    accessSync(folder, constants.R_OK | constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

export function createLibraryFolders(libraryDir: string) {
  for (const folder of LIBRARY_FOLDERS) mkdirSync(join(libraryDir, folder), { recursive: true });
}

/** The folders of the library's media, by the names under which the stores take them. */
export const mediaFoldersOf = (libraryDir: string) => ({
  imagesDir: join(libraryDir, 'images'),
  videosDir: join(libraryDir, 'videos'),
  audiosDir: join(libraryDir, 'audios'),
  libraryAssetsDir: join(libraryDir, 'assets'),
});
