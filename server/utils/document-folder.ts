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

interface Cache<Summary> {
  version: number;
  summaries: Record<string, Cached<Summary>>;
}

/** A summary may hold a picture as inline data. Such a one is read from its document each time. */
const MOST_CACHED_CHARACTERS = 20_000;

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
  const current: Cache<Summary>['summaries'] = {};
  let changed = false;

  const files = readdirSync(folder);
  const summaries = files
    .filter((name) => name.endsWith('.json'))
    .flatMap((name) => {
      const path = join(folder, name);
      try {
        const stamp = unlessMissing(() => stampOf(path));
        if (!stamp) return [];
        let cached = known[name];
        if (cached?.stamp !== stamp) {
          const document = readDocument(path);
          if (!document) return [];
          cached = { stamp, summary: summarize(document) };
          if (JSON.stringify(cached).length > MOST_CACHED_CHARACTERS) {
            return [{ path, summary: cached.summary }];
          }
          changed = true;
        }
        current[name] = cached;
        return [{ path, summary: cached.summary }];
      } catch (error) {
        console.warn(`[Library] Left out of the list: ${messageOf(error)}`);
        return [];
      }
    });

  if (changed || Object.keys(known).some((name) => !current[name]) || files.some(isLeftover)) {
    tidy(folder, () => writeJson(cachePath, { version, summaries: current }));
  }
  return summaries;
}

/** A document is always replaced by a new file, so a change shows even within one tick of the clock. */
function stampOf(path: string) {
  const { size, mtimeNs, ino } = statSync(path, { bigint: true });
  return `${size}-${mtimeNs}-${ino}`;
}

function readCache<Summary>(path: string, version: number): Cache<Summary>['summaries'] {
  try {
    const cache = readJson(path) as Cache<Summary> | undefined;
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
