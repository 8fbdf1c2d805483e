import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { createLibraryFolders, resolveLibraryDir } from '../server/services/library/library-dir.ts';
import { systemFailure } from '../shared/failure-text.ts';

/**
 * Chooses and prepares the library folder. The choice is published as `LIBRARY_DIR`, so that the
 * backend and every module of the shell work on the same folder.
 */
export function initializeStoragePaths(home: {
  isPackaged: boolean;
  userDataFolder: string;
  applicationFolder: string;
}) {
  const parent = home.isPackaged ? home.userDataFolder : home.applicationFolder;
  const usual = join(parent, 'library');
  const wanted = resolve(process.env.LIBRARY_DIR?.trim() || usual);
  const libraryDir = resolve(resolveLibraryDir(usual));
  process.env.LIBRARY_DIR = libraryDir;
  createLibraryFolders(libraryDir);
  return { libraryDir, unusable: wanted === libraryDir ? undefined : wanted };
}

/**
 * Throws if the library has gone since the start. A backend that is started again would begin an empty one
 * in its place.
 */
export function requireLibrary(libraryDir: string) {
  if (!existsSync(libraryDir)) throw systemFailure('ENOTDIR');
}
