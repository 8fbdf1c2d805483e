import {
  closeSync,
  copyFileSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { messageOf } from '../../shared/failure.ts';

const OWNER_ONLY = 0o600;
let written = 0;

/**
 * Replaces a file whole: whoever reads it meets the old content or the new, also after a crash.
 * Files that hold credentials or tokens are `secret`: only their owner may read them.
 */
export function writeFileAtomic(
  path: string,
  content: string | Uint8Array,
  { secret = false } = {},
) {
  mkdirSync(dirname(path), { recursive: true });
  const temporary = `${path}.${process.pid}-${++written}.tmp`;
  try {
    const file = openSync(temporary, 'wx', secret ? OWNER_ONLY : undefined);
    try {
      writeFileSync(file, content);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

export const writeJson = (path: string, value: unknown, options?: { secret?: boolean }) =>
  writeFileAtomic(path, JSON.stringify(value, null, 2), options);

export class DamagedFile extends Error {}

/**
 * The parsed document, or nothing when there is no such file. A file that does not parse throws
 * `DamagedFile`; one that cannot be read throws the reason, so that nobody writes over it.
 */
export function readJson(path: string): unknown {
  const text = unlessMissing(() => readFileSync(path, 'utf8'));
  if (text === undefined) return undefined;
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new DamagedFile(`${path} is damaged: ${messageOf(error)}`);
  }
}

/** Keeps a copy of a damaged file beside it, so that it may be written anew. */
export function keepDamagedCopy(path: string) {
  const copy = `${path}.corrupt-${fileStamp()}`;
  copyFileSync(path, copy);
  return copy;
}

/** The time in a form that every file system takes in a name. */
export const fileStamp = (time = new Date()) => time.toISOString().replace(/[:.]/g, '-');

export function unlessMissing<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

const LOCK_WAIT_MS = 5000;
const locks = new Map<string, { database: DatabaseSync; depth: number }>();

/**
 * Runs a change of the folder's shared documents while no other process runs one. Shell and backend
 * work on the same library, so whatever reads a document, tests it and writes it back belongs in here.
 *
 * The lock is SQLite's own, on an empty database: it waits, and the system releases it when its
 * process is killed. A lock file of our own would have to be taken over then, and two processes that
 * take it over at once both believe that they hold it.
 */
export function withFolderLock<Result>(folder: string, change: () => Result): Result {
  const lock = openLock(resolve(folder));
  if (lock.depth === 0) lock.database.exec('BEGIN IMMEDIATE');
  lock.depth += 1;
  try {
    return change();
  } finally {
    lock.depth -= 1;
    if (lock.depth === 0) lock.database.exec('ROLLBACK');
  }
}

function openLock(folder: string) {
  const known = locks.get(folder);
  if (known) return known;
  mkdirSync(folder, { recursive: true });
  const database = new DatabaseSync(join(folder, '.lock'), { timeout: LOCK_WAIT_MS });
  const lock = { database, depth: 0 };
  locks.set(folder, lock);
  return lock;
}
