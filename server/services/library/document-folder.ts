import { readdirSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { messageOf } from '../../../shared/failure.ts';
import type { StoredDocument } from '../../../shared/library-documents.ts';
import { isDeviceName } from '../../utils/device-names.ts';
import {
  DamagedFile,
  isDocumentName,
  readJson,
  withFolderLock,
  writeJson,
} from '../../utils/files.ts';

/** The path of the document with this id; undefined for an id that would lead out of the folder. */
export function documentPath(folder: string, id: unknown): string | undefined {
  if (typeof id !== 'string' || /[/\\\0]/.test(id) || isDeviceName(id)) return undefined;
  const path = resolve(folder, `${id}.json`);
  return dirname(path) === resolve(folder) ? path : undefined;
}

export function readDocument(path: string): StoredDocument | undefined {
  const value = readJson(path);
  if (value === undefined) return undefined;
  if (value && typeof value === 'object' && !Array.isArray(value)) return value as StoredDocument;
  throw new DamagedFile(path, 'it holds no document');
}

/**
 * Reads a document. Its id is always the file's name, so that a copied file counts as a document of
 * its own.
 */
export function readNamedDocument(path: string): StoredDocument | undefined {
  const document = readDocument(path);
  return document && { ...document, id: idOf(path) };
}

export const idOf = (path: string) => basename(path, '.json');

/** Sorts the latest first, and documents without a valid time last. */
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
 * Summarizes all documents of a folder. Summaries are kept in a cache file, so that only documents
 * that have changed are read. Other work can run between two documents, since a new library may
 * have a thousand. A document that can't be read is left out with a warning; for a damaged one,
 * `summarizeDamaged` can make a summary from its remains or from the last known one. Increase
 * `version` whenever the result of `summarize` changes.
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
    if (!isDocumentName(name)) continue;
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
    writeCacheAndDeleteLeftovers(folder, () =>
      writeJson(cachePath, { version, summaries: Object.fromEntries(summaries) }),
    );
  }
  return entries.map(({ name, summary }) => ({ path: join(folder, name), summary }));
}

/**
 * The stamp of a damaged document. It matches no file, so the document is read again each time, in
 * case it has been repaired.
 */
const DAMAGED = 'damaged';

const SECOND_MS = 1000;

/**
 * Updates the summary of a document if its size or its time has changed. Both are kept when the
 * library is copied, though some copies keep the time only to the second. Two saves within one
 * second could look the same, so a recent document is read again until that second has passed.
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

/**
 * Whether to keep the summary in the cache. One that contains a picture as inline data is too
 * large.
 */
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
 * Writes the cache and removes the temporary files of killed processes. Such files exist only while
 * their writer holds the lock, so with the lock they can be removed safely. A failure is only
 * logged, since the list itself is complete.
 */
function writeCacheAndDeleteLeftovers(folder: string, writeCache: () => void) {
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
