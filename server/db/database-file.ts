import { copyFileSync, existsSync, renameSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { messageOf } from '../../shared/failure.ts';
import { fileStamp, moveFile } from '../utils/files.ts';
import { tellUser } from '../utils/tell-user.ts';
import { rescueRows } from './rescue-rows.ts';

const OPTIONS = { timeout: 5000, enableForeignKeyConstraints: true };
const INTEGRITY_FAILURE = 'SQLite integrity check failed:';
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

/**
 * Opens the database. If it is damaged, it is opened again without its log, and if that fails,
 * replaced by a new one with everything that can still be read. The damaged file is kept in the backups.
 */
export function openWithRecovery(path: string, backupsDir: string): DatabaseSync {
  const stamp = fileStamp();
  const copy = join(backupsDir, `${basename(path, '.db')}-corrupt-${stamp}.db`);
  try {
    // Copy before closing: closing writes the log into the database file.
    return openChecked(path, () => copyDatabase(path, copy));
  } catch (error) {
    if (!isRecoverableDatabaseError(error)) throw error;
    console.error(`[Database] ${path} is damaged (${messageOf(error)}). A copy is kept: ${copy}`);
  }
  removeLog(path);
  const restored = `${path}.tmp`;
  copyFileSync(copy, restored);
  moveFile(restored, path);
  try {
    return openChecked(path);
  } catch (error) {
    if (!isRecoverableDatabaseError(error)) throw error;
  }
  const aside = `${path}.corrupt-${stamp}`;
  renameSync(path, aside);
  removeLog(path);
  const db = new DatabaseSync(path, OPTIONS);
  // The copy still has its log, and with it the latest changes.
  const rescued = rescueRows(copy, db);
  tellUser(
    `The library's database was damaged. ${RESCUED[rescued]} The damaged one was kept as ${basename(aside)}. Your projects and media are not affected.`,
  );
  return db;
}

const RESCUED = {
  all: 'Everything in it could be carried over into a new one.',
  some: 'What could still be read was carried over into a new one; some conversations with Morly or running generations may be missing.',
  nothing: 'Nothing in it could be read, so an empty one takes its place.',
};

function openChecked(path: string, beforeClosing?: () => void) {
  const db = new DatabaseSync(path, OPTIONS);
  try {
    const result = db.prepare('PRAGMA quick_check(1)').get()?.quick_check;
    if (result !== 'ok') throw new Error(`${INTEGRITY_FAILURE} ${result}`);
    return db;
  } catch (error) {
    try {
      if (isRecoverableDatabaseError(error)) beforeClosing?.();
    } finally {
      db.close();
    }
    throw error;
  }
}

export function isRecoverableDatabaseError(error: unknown) {
  // The lowest byte is the kind of error, the other bytes are its variant.
  const kind = Number((error as { errcode?: number }).errcode) & 0xff;
  return (
    kind === SQLITE_CORRUPT ||
    kind === SQLITE_NOTADB ||
    messageOf(error).startsWith(INTEGRITY_FAILURE)
  );
}

/**
 * Copies the database with its log, which may hold the latest changes. The third file (`-shm`) is
 * only an index of the log.
 */
export function copyDatabase(path: string, copy: string) {
  for (const part of ['', '-wal']) {
    if (existsSync(path + part)) copyFileSync(path + part, copy + part);
  }
}

function removeLog(path: string) {
  for (const part of ['-wal', '-shm']) rmSync(path + part, { force: true });
}
