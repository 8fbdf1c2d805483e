import { accessSync, chmodSync, constants, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const OWNER_ONLY = 0o700;

/** The subfolders that are created in every library. */
const LIBRARY_FOLDERS = [
  'workflows',
  'blueprints',
  'images',
  'videos',
  'audios',
  'assets',
] as const;

/**
 * The library folder: the first of `LIBRARY_DIR`, the default folder and a folder in the user's
 * home that can be created, read and written.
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
  if (chosen !== given) closeToOthers(chosen);
  return chosen;
}

/**
 * Keeps other users of this computer out of a library that an earlier version has left open. A
 * folder that the user has named keeps its permissions, since it may be shared on purpose.
 */
function closeToOthers(folder: string) {
  try {
    chmodSync(folder, OWNER_ONLY);
  } catch {
    // Some disks have no permissions, and somebody else's folder can't be changed.
  }
}

function isUsable(folder: string) {
  try {
    mkdirSync(folder, { recursive: true, mode: OWNER_ONLY });
    accessSync(folder, constants.R_OK | constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

export function createLibraryFolders(libraryDir: string) {
  for (const folder of LIBRARY_FOLDERS) mkdirSync(join(libraryDir, folder), { recursive: true });
}

/** The folders for media, under the names that the media functions expect. */
export const mediaFoldersOf = (libraryDir: string) => ({
  imagesDir: join(libraryDir, 'images'),
  videosDir: join(libraryDir, 'videos'),
  audiosDir: join(libraryDir, 'audios'),
  libraryAssetsDir: join(libraryDir, 'assets'),
});
