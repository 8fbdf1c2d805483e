import { readdirSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { messageOf } from '../../../shared/failure.ts';
import type { StoredDocument } from '../../../shared/library-documents.ts';
import { isDeviceName } from '../../utils/device-names.ts';
import { DamagedFile, readJson, withFolderLock, writeJson } from '../../utils/files.ts';

/** The file of the document with this id, unless the id names none directly in the folder. */
export function documentPath(folder: string, id: unknown): string | undefined {
  if (typeof id !== 'string' || /[/\\\0]/.test(id) || isDeviceName(id)) return undefined;
  const path = resolve(folder, `${id}.json`);
  return dirname(path) === resolve(folder) ? path : undefined;
}

export function readDocument(path: string): StoredDocument | undefined {
  const value = readJson(path);
  if (value === undefined) return undefined;
  if (value && typeof value === 'object' && !Array.isArray(value)) return value as StoredDocument;
  throw new DamagedFile(`${path} is damaged: it holds no document`);
}

/** With the file's name for its id: a copy that was made beside it is a document of its own. */
export function readNamedDocument(path: string): StoredDocument | undefined {
  const document = readDocument(path);
  return document && { ...document, id: idOf(path) };
}

export const idOf = (path: string) => basename(path, '.json');

/** Newest first; whoever has no proper time comes last. */
export const byUpdate = (a: { updatedAt?: string }, b: { updatedAt?: string }) =>
  (Date.parse(b.updatedAt ?? '') || 0) - (Date.parse(a.updatedAt ?? '') || 0);

interface Cached<Summary> {
  stamp: string;
  summary: Summary;
}

interface Entry<Summary> extends Cached<Summary> {
  name: string;
  mayChangeUnseen: boolean;
}

type Cache<Summary> = Record<string, Cached<Summary>>;

/**
 * What `summarize` tells of every document in the folder, with the document's path. Only documents
 * that have changed since the last list are read, and others get their turn after each: a library
 * that is new to this computer may hold a thousand of them. One that cannot be read is left out with
 * a warning; `summarizeDamaged` may tell of a damaged one what is left of it, or what was known before.
 * A change of what `summarize` returns needs a new `version`.
 */
export async function summarizeDocuments<Summary>(
  folder: string,
  version: number,
  summarize: (document: StoredDocument) => Summary,
  summarizeDamaged?: (path: string, known?: Summary) => Summary,
): Promise<{ path: string; summary: Summary }[]> {
  const cachePath = join(folder, '.summaries');
  const known = readCache<Summary>(cachePath, version);
  const files = readdirSync(folder);
  const entries: Entry<Summary>[] = [];
  for (const name of files) {
    if (!name.endsWith('.json')) continue;
    try {
      const entry = bringUpToDate(folder, name, known[name], summarize, summarizeDamaged);
      if (!entry) continue;
      entries.push(entry);
      if (entry.summary !== known[name]?.summary) await setImmediate();
    } catch (error) {
      console.warn(`[Library] Left out of the list: ${messageOf(error)}`);
    }
  }

  const kept = entries.filter(isWorthKeeping);
  const isCurrent =
    kept.length === Object.keys(known).length &&
    kept.every(({ name, stamp }) => known[name]?.stamp === stamp);
  if (!isCurrent || files.some(isLeftover)) {
    const summaries = kept.map(({ name, stamp, summary }) => [name, { stamp, summary }]);
    tidy(folder, () => writeJson(cachePath, { version, summaries: Object.fromEntries(summaries) }));
  }
  return entries.map(({ name, summary }) => ({ path: join(folder, name), summary }));
}

/** In place of size and time, so that the file is read again each time: it may be whole by then. */
const DAMAGED = 'damaged';

const SECOND_MS = 1000;

/**
 * Size and time tell documents apart, and stay with them when somebody copies the library; not every
 * copy keeps more than the second. Of two saves within one the second may look like the first, so a
 * document is summarized anew until that time has passed.
 */
function bringUpToDate<Summary>(
  folder: string,
  name: string,
  known: Cached<Summary> | undefined,
  summarize: (document: StoredDocument) => Summary,
  summarizeDamaged?: (path: string, known?: Summary) => Summary,
): Entry<Summary> | undefined {
  const path = join(folder, name);
  const file = statSync(path, { throwIfNoEntry: false });
  if (!file) return undefined;
  const stamp = `${file.size}-${Math.floor(file.mtimeMs / SECOND_MS)}`;
  if (known?.stamp === stamp) return { name, ...known, mayChangeUnseen: false };
  const mayChangeUnseen = Math.abs(Date.now() - file.mtimeMs) < 2 * SECOND_MS;
  try {
    const document = readNamedDocument(path);
    return document && { name, stamp, summary: summarize(document), mayChangeUnseen };
  } catch (error) {
    if (!(error instanceof DamagedFile && summarizeDamaged)) throw error;
    const summary = summarizeDamaged(path, known?.summary);
    return { name, stamp: DAMAGED, summary, mayChangeUnseen: false };
  }
}

/** A summary may hold a picture as inline data. Such a one is read from its document each time. */
const isWorthKeeping = ({ summary, mayChangeUnseen }: Entry<unknown>) =>
  !mayChangeUnseen && JSON.stringify(summary).length < 20_000;

function readCache<Summary>(path: string, version: number): Cache<Summary> {
  try {
    const cache = readJson(path) as { version: number; summaries?: Cache<Summary> } | undefined;
    return (cache?.version === version && cache.summaries) || {};
  } catch {
    return {};
  }
}

const isLeftover = (name: string) => name.endsWith('.tmp');

/**
 * Temporary files live only as long as their writer holds the lock, so whoever holds it now may
 * remove those that a killed process left. A list does not fail because its cache can't be kept.
 */
function tidy(folder: string, writeCache: () => void) {
  try {
    withFolderLock(folder, () => {
      for (const name of readdirSync(folder).filter(isLeftover)) {
        rmSync(join(folder, name), { force: true });
      }
      writeCache();
    });
  } catch (error) {
    console.warn(`[Library] The list was not kept for next time: ${messageOf(error)}`);
  }
}
