/*
 * Repairs the ids in the JSON descriptions of images and videos, one folder after the other. Each
 * file is read, compared and rewritten under the lock of its folder, and a failure is printed
 * without ending the run.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../shared/failure.ts';
import { APPLICATION_FOLDER } from './application-folder.ts';
import { readDocument } from './services/library/document-folder.ts';
import { isDocumentName, withFolderLock, writeJson } from './utils/files.ts';

/**
 * Sets the id in each media description to the one in its file name, so that the media can be
 * deleted from the history.
 */
export function fixMetadataIds(libraryDir: string) {
  console.log('Fixing metadata IDs...');
  fixFolder('Images', join(libraryDir, 'images'));
  fixFolder('Videos', join(libraryDir, 'videos'));
  console.log('Done! You can now delete items from history.');
}

function fixFolder(title: string, folder: string) {
  console.log(`=== ${title} ===`);
  if (!existsSync(folder)) return console.log(`Directory not found: ${folder}`);
  let fixed = 0;
  let correct = 0;
  for (const name of readdirSync(folder).filter(isDocumentName)) {
    try {
      // The lock is taken anew for each file, and covers both reading and writing, so that a
      // change made in between under the same lock isn't overwritten.
      if (withFolderLock(folder, () => fixFile(folder, name))) fixed += 1;
      else correct += 1;
    } catch (error) {
      console.error(`Error processing ${name}:`, messageOf(error));
    }
  }
  console.log(`${title}: Fixed ${fixed} files, ${correct} already correct`);
}

function fixFile(folder: string, name: string) {
  const path = join(folder, name);
  const id = name.slice(0, -'.json'.length);
  const sidecar = readDocument(path);
  // A file can vanish after the folder was listed. The error keeps it out of both counts.
  if (!sidecar) throw new Error('The file is gone');
  if (sidecar.id === id) return false;
  console.log(`Fixing: ${name}\n  Old id: ${sidecar.id}\n  New id: ${id}`);
  // The id comes last so that it replaces the old one; the other fields stay.
  writeJson(path, { ...sidecar, id });
  return true;
}

// Holds only when this module is started directly, so importing it changes no library.
if (import.meta.main) fixMetadataIds(join(APPLICATION_FOLDER, 'library'));
