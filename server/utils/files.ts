import {
  closeSync,
  copyFileSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Failure, messageOf } from '../../shared/failure.ts';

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
    writeFileSync(temporary, content, { flag: 'wx', mode: secret ? OWNER_ONLY : undefined });
    moveFile(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw inWords(error);
  }
}

/** The same failure; a full disk is told in words, since people can do something about it. */
export const inWords = (error: unknown) =>
  (error as NodeJS.ErrnoException).code === 'ENOSPC'
    ? new Failure('The disk is full.', { code: 'ENOSPC', statusCode: 507, cause: error })
    : error;

/** Gives a finished file the name under which it is looked for, safe from a power cut. */
export function moveFile(from: string, to: string) {
  // Windows flushes only what may be written.
  const file = openSync(from, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  moveOver(from, to);
  flushFolder(dirname(to));
}

/** Windows refuses to replace a file while a virus scanner or another reader has it open. */
function moveOver(temporary: string, path: string) {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return renameSync(temporary, path);
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      const mayPass = process.platform === 'win32' && ['EACCES', 'EBUSY', 'EPERM'].includes(code);
      if (!mayPass || attempt === 10) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, attempt * 10);
    }
  }
}

/** Without this a power cut may undo a rename that was already reported as saved. */
function flushFolder(folder: string) {
  if (process.platform === 'win32') return;
  const handle = openSync(folder, 'r');
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

export const writeJson = (path: string, value: unknown, options?: { secret?: boolean }) =>
  writeFileAtomic(path, JSON.stringify(value, null, 2), options);

export class DamagedFile extends Error {
  code = 'DAMAGED_FILE';
}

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

/** A text's first bytes; the last letter may be cut in two. */
export function readStart(path: string, length: number) {
  const file = openSync(path, 'r');
  try {
    const bytes = Buffer.alloc(length);
    return bytes.toString('utf8', 0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}

/** Keeps a copy of a damaged file beside it, so that it may be written anew. */
export function keepDamagedCopy(path: string) {
  const copy = `${path}.corrupt-${fileStamp()}`;
  copyFileSync(path, copy);
  return copy;
}

/** What a document holds before it is written anew; a damaged one is copied aside and holds nothing. */
export function readBeforeReplacing<Document>(path: string, read: (path: string) => Document) {
  try {
    return read(path);
  } catch (error) {
    if (!(error instanceof DamagedFile)) throw error;
    console.warn(`[Library] ${error.message}; it was kept as ${keepDamagedCopy(path)}`);
    return undefined;
  }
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
const SQLITE_BUSY = 5;
const held = new Set<string>();

/**
 * Runs a change of the folder's shared documents while no other process runs one. The backend and
 * the process of the messages work on the same library, so whatever reads a document, tests it and
 * writes it back belongs in here.
 *
 * The lock is SQLite's own, on an empty database: it waits, and the system releases it when its
 * process is killed. With its journal in memory it writes nothing, and so works on a full disk too. A
 * lock file of our own would have to be taken over from a dead process, and two processes that take it
 * over at once both believe that they hold it.
 */
export function withFolderLock<Result>(folder: string, change: () => Result): Result {
  const path = resolve(folder);
  if (held.has(path)) return change();
  mkdirSync(path, { recursive: true });
  // Opened anew each time: a kept one would go on locking a folder that was moved or replaced.
  const lock = new DatabaseSync(join(path, '.lock'), { timeout: LOCK_WAIT_MS });
  try {
    begin(lock);
    held.add(path);
    return change();
  } finally {
    held.delete(path);
    lock.close();
  }
}

function begin(lock: DatabaseSync) {
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE');
  } catch (error) {
    if ((error as { errcode?: number }).errcode !== SQLITE_BUSY) throw error;
    throw new Failure('The library is busy. Try again.', {
      code: 'LIBRARY_BUSY',
      statusCode: 503,
      cause: error,
    });
  }
}
