import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { Failure, messageOf } from '../../shared/failure.ts';
import { fileStamp } from '../utils/files.ts';
import { copyDatabase, openWithRecovery } from './database-file.ts';
import { initializeDatabase } from './schema.ts';

export type AppDatabase = ReturnType<typeof openDatabase>;

/**
 * Opens the library's database. All repositories share one connection, which is replaced after a
 * disk error.
 */
export function openDatabase(libraryDir: string) {
  const DB_PATH = join(libraryDir, 'app.db');
  const backupsDir = join(libraryDir, 'backups');
  mkdirSync(backupsDir, { recursive: true });
  const backupPath = (reason: string) => join(backupsDir, `app-${reason}-${fileStamp()}.db`);

  let connection = connect();

  function connect() {
    let db: DatabaseSync | undefined;
    try {
      db = openWithRecovery(DB_PATH, backupsDir);
      db.exec('PRAGMA journal_mode = WAL');
      initializeDatabase(db, (reason) => backupDatabase(reason, db!));
      return db;
    } catch (error) {
      db?.close();
      throw new Failure(`Cannot open the database app.db: ${messageOf(error)}`, {
        cause: error,
      });
    }
  }

  function getDb() {
    // The connection is closed when a recovery failed, for example on a full disk.
    if (!connection.isOpen) connection = connect();
    return connection;
  }

  /** Copies the open database, including changes that are only in the log. */
  function backupDatabase(reason: string, db: DatabaseSync) {
    db.prepare('VACUUM INTO ?').run(backupPath(reason));
  }

  function recoverDbConnection(reason = 'runtime-recovery') {
    // Close first: that writes committed changes from the log into the file.
    ignoringFailure(() => connection.close());
    ignoringFailure(() => copyDatabase(DB_PATH, backupPath(reason)));
    connection = connect();
    return connection;
  }

  /**
   * Gives a repository access to the database. The returned `runWithRecovery` runs an operation
   * with the repository's prepared statements. After a disk error it reopens the database and tries
   * once more.
   */
  function forRepository<Statements>(prefix: string, prepare: (db: DatabaseSync) => Statements) {
    let prepared: { db: DatabaseSync; statements: Statements } | undefined;

    function statements() {
      const db = getDb();
      if (prepared?.db !== db) prepared = { db, statements: prepare(db) };
      return prepared.statements;
    }

    return function runWithRecovery<Result>(
      operationName: string,
      operation: (statements: Statements) => Result,
    ): Result {
      getDb();
      try {
        return operation(statements());
      } catch (error) {
        if (!isRecoverableSqliteError(error)) throw error;
        console.error(`[Database] ${prefix}${operationName} failed: ${messageOf(error)}`);
        recoverDbConnection(prefix + operationName);
        return operation(statements());
      }
    };
  }

  return { getDb, recoverDbConnection, forRepository };
}

const RECOVERABLE_MESSAGES = [
  'sqlite_ioerr',
  'disk i/o error',
  'database disk image is malformed',
  'database or disk is full',
  'readonly database',
];

export function isRecoverableSqliteError(error: unknown) {
  const message = messageOf(error).toLowerCase();
  return RECOVERABLE_MESSAGES.some((known) => message.includes(known));
}

function ignoringFailure(action: () => unknown) {
  try {
    action();
  } catch (error) {
    console.error(`[Database] ${messageOf(error)}`);
  }
}
