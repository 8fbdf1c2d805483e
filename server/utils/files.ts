import { randomUUID } from 'node:crypto';
import {
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Failure, messageOf } from '../../shared/failure.ts';
import { systemFailure } from '../../shared/failure-text.ts';
import { isInside } from './file-inside.ts';

const OWNER_ONLY = 0o600;

/**
 * Replaces a file in one step: readers see either the old content or the new, even after a crash.
 * With `secret`, only the file's owner can read it.
 */
export function writeFileAtomic(
  path: string,
  content: string | Uint8Array,
  { secret = false } = {},
) {
  makeFolder(dirname(path));
  // Random, since a killed process may have left its file, and its process id is given out again.
  const temporary = `${path}.${randomUUID().slice(0, 8)}.tmp`;
  try {
    writeFileSync(temporary, content, { flag: 'wx', mode: secret ? OWNER_ONLY : undefined });
    moveFile(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw withReadableMessage(error);
  }
}

/**
 * Creates a folder and those above it, except for the library. If that has gone while Morlavex runs, it was
 * moved or its disk was disconnected, and whatever went into a new one would be missing once it is back.
 */
export function makeFolder(path: string) {
  requireLibraryOf(path);
  mkdirSync(path, { recursive: true });
}

/** Throws if the path is in the library, and the library is no longer there. */
export function requireLibraryOf(path: string) {
  const library = process.env.LIBRARY_DIR?.trim();
  if (library && isInside(library, resolve(path)) && !existsSync(library)) {
    throw systemFailure('ENOTDIR');
  }
}

/** The error itself, or for a full disk one with a message that people understand. */
export const withReadableMessage = (error: unknown) =>
  (error as NodeJS.ErrnoException).code === 'ENOSPC' ? systemFailure('ENOSPC', error) : error;

/** Moves a finished file to its final path, so that it survives a power cut. */
export function moveFile(from: string, to: string) {
  // Opened for writing, since Windows flushes only such files.
  flush(from, 'r+');
  moveOver(from, to);
  flushFolder(dirname(to));
}

/**
 * Renames a file and repeats that for a while on Windows, which refuses to replace a file while a
 * virus scanner has it open.
 */
export function moveOver(temporary: string, path: string) {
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

/**
 * Flushes the folder. Otherwise a power cut may undo a rename that was already reported as saved.
 */
function flushFolder(folder: string) {
  if (process.platform !== 'win32') flush(folder, 'r');
}

/** The errors of disks that can't flush, such as those of some networks. They write all the same. */
const CANNOT_FLUSH = [
  'EINVAL',
  'ENOTSUP',
  'EOPNOTSUPP',
  'ENOSYS',
  'EPERM',
  'EACCES',
  'EISDIR',
  'EBADF',
];

function flush(path: string, flags: string) {
  const file = openSync(path, flags);
  try {
    fsyncSync(file);
  } catch (error) {
    if (!CANNOT_FLUSH.includes((error as NodeJS.ErrnoException).code ?? '')) throw error;
  } finally {
    closeSync(file);
  }
}

export const writeJson = (path: string, value: unknown, options?: { secret?: boolean }) =>
  writeFileAtomic(path, JSON.stringify(value, null, 2), options);

/**
 * Whether a file of this name holds a document. On disks of other systems, macOS puts a file of its own
 * beside each, such as "._boats.json".
 */
export const isDocumentName = (name: string) => name.endsWith('.json') && !name.startsWith('.');

/** A file that can't be read as what it should be. The path and the reason are for the log. */
export class DamagedFile extends Failure {
  constructor(path: string, reason: string) {
    super(`The file "${basename(path)}" is damaged. Put a backup in its place, or delete it.`, {
      code: 'DAMAGED_FILE',
      cause: `${path}: ${reason}`,
    });
  }
}

/**
 * Reads a JSON file; undefined when there is none. Throws `DamagedFile` for invalid JSON, and the
 * original error when the file can't be read, so that callers don't overwrite it.
 */
export function readJson(path: string): unknown {
  const text = unlessMissing(() => readFileSync(path, 'utf8'));
  if (text === undefined) return undefined;
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new DamagedFile(path, messageOf(error));
  }
}

/** The first bytes of a file as text. The last character may be incomplete. */
export function readStart(path: string, length: number) {
  const file = openSync(path, 'r');
  try {
    const bytes = Buffer.alloc(length);
    return bytes.toString('utf8', 0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}

const PIECE_BYTES = 32 * 1024;

/** Reads a file only up to this text. Undefined when the file doesn't contain it. */
export function readUpTo(path: string, mark: string) {
  const file = openSync(path, 'r');
  try {
    const piece = Buffer.alloc(PIECE_BYTES);
    let bytes = Buffer.alloc(0);
    for (;;) {
      const length = readSync(file, piece);
      if (length === 0) return undefined;
      bytes = Buffer.concat([bytes, piece.subarray(0, length)]);
      const end = bytes.indexOf(mark);
      if (end >= 0) return bytes.toString('utf8', 0, end);
    }
  } finally {
    closeSync(file);
  }
}

/** Copies a damaged file, so that the original can be overwritten. */
export function keepDamagedCopy(path: string) {
  const copy = `${path}.corrupt-${fileStamp()}`;
  copyFileSync(path, copy);
  return copy;
}

/**
 * Reads a document that is about to be replaced. A damaged one is copied aside and counts as
 * missing.
 */
export function readBeforeReplacing<Document>(path: string, read: (path: string) => Document) {
  try {
    return read(path);
  } catch (error) {
    if (!(error instanceof DamagedFile)) throw error;
    console.warn(`[Library] Damaged: ${error.cause}; it was kept as ${keepDamagedCopy(path)}`);
    return undefined;
  }
}

/** The time as text that can be part of a file name on every system. */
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
 * Runs a change of the folder's shared documents while no other process makes one. The backend and
 * the message process work on the same library, so reading a document, checking it and writing it
 * back have to happen in here together. The lock is SQLite's own, on an empty database: it waits
 * for its turn, and the system releases it when its process is killed. The journal is kept in
 * memory, so locking works on a full disk too. A lock file of our own would have to be taken over
 * from a dead process, and two processes doing that at once could both believe that they hold it.
 */
export function withFolderLock<Result>(folder: string, change: () => Result): Result {
  const path = resolve(folder);
  if (held.has(path)) return change();
  makeFolder(path);
  // Opened anew each time: an open file would keep locking a folder that was moved or replaced.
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
