import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { Failure, messageOf } from '../../shared/failure.ts';
import { fileStamp } from '../utils/files.ts';
import { copyDatabase, openWithRecovery } from './database-file.ts';
import { initializeDatabase } from './schema.ts';

export type AppDatabase = ReturnType<typeof openDatabase>;

/** The library's database, with one connection that a recovery may replace. */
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
    // A recovery that failed, for want of disk space perhaps, leaves a closed connection.
    if (!connection.isOpen) connection = connect();
    return connection;
  }

  /** Copies the running database, with what only its log holds so far. */
  function backupDatabase(reason: string, db: DatabaseSync) {
    db.prepare('VACUUM INTO ?').run(backupPath(reason));
  }

  function recoverDbConnection(reason = 'runtime-recovery') {
    // Closed first: committed changes may still stand in the log alone.
    ignoringFailure(() => connection.close());
    ignoringFailure(() => copyDatabase(DB_PATH, backupPath(reason)));
    connection = connect();
    return connection;
  }

  /**
   * Gives a repository its way to the database: `runWithRecovery` hands each operation the
   * repository's statements, and after a disk error opens the database anew and tries once more.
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
