import { readdirSync, rmSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { messageOf } from '../../shared/failure.ts';
import type { StoredDocument } from '../../shared/library-documents.ts';
import { DamagedFile, readJson, unlessMissing, withFolderLock, writeJson } from './files.ts';

/** The file of the document with this id, unless the id names none directly in the folder. */
export function documentPath(folder: string, id: unknown): string | undefined {
  if (typeof id !== 'string' || /[/\\\0]/.test(id)) return undefined;
  const path = resolve(folder, `${id}.json`);
  return dirname(path) === resolve(folder) ? path : undefined;
}

export function readDocument(path: string): StoredDocument | undefined {
  const value = readJson(path);
  if (value === undefined) return undefined;
  if (value && typeof value === 'object' && !Array.isArray(value)) return value as StoredDocument;
  throw new DamagedFile(`${path} is damaged: it holds no document`);
}

/** Newest first; whoever has no proper time comes last. */
export const byUpdate = (a: { updatedAt?: string }, b: { updatedAt?: string }) =>
  (Date.parse(b.updatedAt ?? '') || 0) - (Date.parse(a.updatedAt ?? '') || 0);

interface Cached<Summary> {
  stamp: string;
  summary: Summary;
}

type Cache<Summary> = Record<string, Cached<Summary>>;

/**
 * What `summarize` tells of every document in the folder, with the document's path. Only documents
 * that have changed since the last list are read; one that cannot be read is left out with a warning.
 * A change of what `summarize` returns needs a new `version`.
 */
export function summarizeDocuments<Summary>(
  folder: string,
  version: number,
  summarize: (document: StoredDocument) => Summary,
): { path: string; summary: Summary }[] {
  const cachePath = join(folder, '.summaries');
  const known = readCache<Summary>(cachePath, version);
  const files = readdirSync(folder);
  const entries = files
    .filter((name) => name.endsWith('.json'))
    .flatMap((name) => {
      try {
        const entry = bringUpToDate(join(folder, name), known[name], summarize);
        return entry ? [{ name, ...entry }] : [];
      } catch (error) {
        console.warn(`[Library] Left out of the list: ${messageOf(error)}`);
        return [];
      }
    });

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

function bringUpToDate<Summary>(
  path: string,
  known: Cached<Summary> | undefined,
  summarize: (document: StoredDocument) => Summary,
): Cached<Summary> | undefined {
  const stamp = unlessMissing(() => stampOf(path));
  if (!stamp) return undefined;
  if (known?.stamp === stamp) return known;
  const document = readDocument(path);
  return document && { stamp, summary: summarize(document) };
}

/** A document is always replaced by a new file, so a change shows even within one tick of the clock. */
function stampOf(path: string) {
  const { size, mtimeNs, ino } = statSync(path, { bigint: true });
  return `${size}-${mtimeNs}-${ino}`;
}

/** A summary may hold a picture as inline data. Such a one is read from its document each time. */
const isWorthKeeping = ({ summary }: { summary: unknown }) =>
  JSON.stringify(summary).length < 20_000;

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
