import { appendFileSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { invalidRequest, messageOf } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import type { LibrarySidecar } from '../../../shared/library-documents.ts';
import {
  isDocumentName,
  requireLibraryOf,
  unlessMissing,
  withFolderLock,
  writeJson,
} from '../../utils/files.ts';
import { documentPath, readDocument } from './document-folder.ts';

/**
 * A file with the time and the id of each media description. With it, the newest media are found
 * without opening thousands of files. Lines of replaced and deleted descriptions stay in it.
 */
const TIMES_FILE = '.sidecar-times';

/** The beginning of the name of a media file that is still being written. */
export const UNFINISHED = '.unfinished-';

/**
 * Writes the description of a media file, which adds it to the media history. All descriptions must
 * be written with this function.
 */
export function writeSidecar(
  folder: string,
  sidecar: LibrarySidecar,
  options?: { secret?: boolean },
) {
  const path = documentPath(folder, sidecar.id);
  if (!path) throw invalidRequest('Invalid media ID');
  withFolderLock(folder, () => {
    writeJson(path, sidecar, options);
    noteTimes(folder, [[sidecar.id, timeOf(sidecar)]]);
  });
}

/** The description with this id; undefined when there is none. Throws when it can't be read. */
export function readSidecar(folder: string, id: string) {
  const path = documentPath(folder, id);
  return path ? (readDocument(path) as LibrarySidecar | undefined) : undefined;
}

/** On some disks, a folder's time changes only every two seconds. */
const TIME_STEP_MS = 2000;
const lists = new Map<string, { changedAt: number; ids: readonly string[] }>();

/**
 * The ids of all descriptions in a folder, the newest first. The list is kept until the folder
 * changes, so that it is made once for all pages of the history.
 */
export function listSidecars(folder: string): readonly string[] {
  const changedAt = statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const known = lists.get(folder);
  if (known?.changedAt === changedAt) return known.ids;
  const ids = findSidecars(folder);
  if (Date.now() - changedAt > TIME_STEP_MS) lists.set(folder, { changedAt, ids });
  return ids;
}

function findSidecars(folder: string): string[] {
  requireLibraryOf(folder);
  const files = unlessMissing(() => readdirSync(folder)) ?? [];
  const times = readTimes(folder);
  const found: [id: string, time: number][] = [];
  const added: typeof found = [];
  for (const name of files) {
    if (!isDocumentName(name)) continue;
    const id = name.slice(0, -'.json'.length);
    const time = times.get(id);
    if (time !== undefined) {
      found.push([id, time]);
      continue;
    }
    const sidecar = readIfSound(folder, id);
    if (sidecar) added.push([id, timeOf(sidecar)]);
  }
  const leftovers = files.filter((name) => isUnfinished(name) && isOld(join(folder, name)));
  if (added.length > 0 || leftovers.length > 0) tidy(folder, leftovers, added);
  return [...found, ...added]
    .sort(([idA, a], [idB, b]) => b - a || (idA < idB ? 1 : -1))
    .map(([id]) => id);
}

export function readIfSound(folder: string, id: string) {
  try {
    return readSidecar(folder, id);
  } catch {
    return undefined;
  }
}

const timeOf = ({ createdAt }: LibrarySidecar) => Date.parse(textOf(createdAt)) || 0;

const noteTimes = (folder: string, times: [id: string, time: number][]) =>
  appendFileSync(join(folder, TIMES_FILE), times.map(([id, time]) => `${time} ${id}\n`).join(''));

function readTimes(folder: string) {
  const text = unlessMissing(() => readFileSync(join(folder, TIMES_FILE), 'utf8')) ?? '';
  const times = new Map<string, number>();
  // The text after the last line break is empty, or a line that is still being written.
  for (const line of text.split('\n').slice(0, -1)) {
    const space = line.indexOf(' ');
    times.set(line.slice(space + 1), Number(line.slice(0, space)));
  }
  return times;
}

const isUnfinished = (name: string) => name.startsWith(UNFINISHED) || name.endsWith('.tmp');

const DAY_MS = 24 * 60 * 60 * 1000;

function isOld(path: string) {
  const file = statSync(path, { throwIfNoEntry: false });
  return file !== undefined && Date.now() - file.mtimeMs > DAY_MS;
}

/**
 * Adds the times of new descriptions, and deletes unfinished files of killed processes. A failure
 * is only logged, since the list itself is complete.
 */
function tidy(folder: string, leftovers: string[], added: [id: string, time: number][]) {
  try {
    withFolderLock(folder, () => {
      for (const name of leftovers) rmSync(join(folder, name), { recursive: true, force: true });
      if (added.length > 0) noteTimes(folder, added);
    });
  } catch (error) {
    console.warn(`[Library] The order of the media was not kept: ${messageOf(error)}`);
  }
}
