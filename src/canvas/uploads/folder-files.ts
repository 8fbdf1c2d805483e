import { countWithNoun } from '../../../shared/count.ts';
import { Failure } from '../../../shared/failure.ts';
import { kindOfFile } from '../../../shared/media-types.ts';

/**
 * The most files that a dropped folder may hold. An upload can't be stopped, and somebody may drop a
 * whole picture library by mistake.
 */
const MOST_FILES = 200;

/** The pictures, clips and sounds in a folder and its subfolders, sorted by name. */
export async function listFolderMedia(folder: FileSystemDirectoryEntry): Promise<File[]> {
  const found: File[] = [];
  for await (const file of filesIn(folder)) {
    if (kindOfFile(file)) found.push(file);
    if (found.length > MOST_FILES) {
      throw new Failure(
        `${folder.name} holds more than ${countWithNoun(MOST_FILES, 'file')}. Drop fewer.`,
      );
    }
  }
  if (found.length === 0) throw new Failure(`${folder.name} holds no picture, clip or sound.`);
  return found;
}

async function* filesIn(folder: FileSystemDirectoryEntry): AsyncGenerator<File> {
  const entries = (await entriesOf(folder)).filter(({ name }) => !name.startsWith('.'));
  entries.sort((a, b) => a.name.localeCompare(b.name, undefined, { numeric: true }));
  for (const entry of entries) {
    if (entry.isDirectory) yield* filesIn(entry as FileSystemDirectoryEntry);
    else yield await new Promise<File>((...ends) => (entry as FileSystemFileEntry).file(...ends));
  }
}

/** The browser returns up to a hundred entries at a time, and an empty list at the end. */
async function entriesOf(folder: FileSystemDirectoryEntry) {
  const reader = folder.createReader();
  const entries: FileSystemEntry[] = [];
  for (;;) {
    const some = await new Promise<FileSystemEntry[]>((...ends) => reader.readEntries(...ends));
    if (some.length === 0) return entries;
    entries.push(...some);
  }
}
