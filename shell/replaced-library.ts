import { readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { readJson, unlessMissing, writeJson } from '../server/utils/files.ts';
import { messageOf } from '../shared/failure.ts';
import { fieldsOf, textOf } from '../shared/fields.ts';

/** The folders of a library with what people make. */
const WORK = ['workflows', 'blueprints', 'images', 'videos', 'audios', 'assets'];

/** On some disks, the time of a file is only exact to two seconds. */
const TIME_STEP_MS = 2000;

interface Folders {
  userDataFolder: string;
  libraryDir: string;
  /** The folder that should be the library, but can't be written. */
  unusable?: string;
}

/**
 * What the person has to know while another folder takes the place of the library, and at the next start with
 * the library, when what was made in the other folder is in no list.
 */
export function describeReplacedLibrary(folders: Folders) {
  const { libraryDir, unusable } = folders;
  let otherWork: string | undefined;
  try {
    otherWork = unusable ? remember(folders) : describeOtherWork(folders);
  } catch (error) {
    console.warn('[Library] The other folder could not be noted or read:', messageOf(error));
  }
  if (!unusable) return otherWork;
  return `The library folder ${unusable} can't be written, so Morlavex works in ${libraryDir} for now. Your projects are still where they were: make the folder writable and start again.`;
}

const noteIn = (userDataFolder: string) => join(userDataFolder, 'replaced-library.json');

function remember({ userDataFolder, libraryDir, unusable }: Folders) {
  const note = noteIn(userDataFolder);
  if (fieldsOf(readJson(note)).other !== libraryDir) {
    writeJson(note, { other: libraryDir, unusable, since: Date.now() - TIME_STEP_MS });
  }
  return undefined;
}

function describeOtherWork({ userDataFolder, libraryDir }: Folders) {
  const note = noteIn(userDataFolder);
  const { other, unusable, since } = fieldsOf(readJson(note));
  if (!other || other === libraryDir) return undefined;
  rmSync(note);
  if (!hasNewWork(textOf(other), Number(since))) return undefined;
  return `While the library folder ${unusable} couldn't be written, Morlavex worked in ${other}. What you made there is not in your lists. To have it here too, copy the folders in ${other} into ${libraryDir}, without replacing any files.`;
}

const hasNewWork = (library: string, since: number) =>
  WORK.map((folder) => join(library, folder)).some((folder) =>
    (unlessMissing(() => readdirSync(folder)) ?? []).some(
      (name) => !name.startsWith('.') && statSync(join(folder, name)).mtimeMs > since,
    ),
  );
