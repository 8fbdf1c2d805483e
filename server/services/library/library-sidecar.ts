import { appendFileSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import type { LibrarySidecar } from '../../../shared/library-documents.ts';
import { unlessMissing, withFolderLock, writeJson } from '../../utils/files.ts';
import { documentPath, readDocument } from './document-folder.ts';

/**
 * A line for each sidecar written: its time and its id. With it a page of the newest is found without
 * opening, or even looking at, thousands of files. Lines of replaced and deleted sidecars stay.
 */
const TIMES_FILE = '.sidecar-times';

/** Begins the name of a media file that another program is still writing. */
export const UNFINISHED = '.unfinished-';

/** Puts a media file of the folder into the media history. Every sidecar is written here. */
export function writeSidecar(
  folder: string,
  sidecar: LibrarySidecar,
  options?: { secret?: boolean },
) {
  const path = documentPath(folder, sidecar.id);
  if (!path) throw new Failure('Invalid media ID', { code: 'VALIDATION_ERROR', statusCode: 400 });
  withFolderLock(folder, () => {
    writeJson(path, sidecar, options);
    noteTimes(folder, [[sidecar.id, timeOf(sidecar)]]);
  });
}

/** Nothing when the id has no sidecar in the folder; throws when there is one that can't be read. */
export function readSidecar(folder: string, id: string) {
  const path = documentPath(folder, id);
  return path ? (readDocument(path) as LibrarySidecar | undefined) : undefined;
}

/** A folder's time may stay the same for as long when one file follows another. */
const TIME_STEP_MS = 2000;
const lists = new Map<string, { changedAt: number; ids: readonly string[] }>();

/** The ids of all sidecars in the folder, the newest first: found once for all of its pages. */
export function listSidecars(folder: string): readonly string[] {
  const changedAt = statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const known = lists.get(folder);
  if (known?.changedAt === changedAt) return known.ids;
  const ids = findSidecars(folder);
  if (Date.now() - changedAt > TIME_STEP_MS) lists.set(folder, { changedAt, ids });
  return ids;
}

function findSidecars(folder: string): string[] {
  const files = unlessMissing(() => readdirSync(folder)) ?? [];
  const times = readTimes(folder);
  const found: [id: string, time: number][] = [];
  const added: typeof found = [];
  for (const name of files) {
    if (!name.endsWith('.json')) continue;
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
  // What follows the last line end is nothing, or a line that is being written.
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
 * Keeps the times of sidecars that came without one, and removes files that a killed process left
 * unfinished. A list does not fail because of either.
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
