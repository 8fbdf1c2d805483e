import type { DatabaseSync } from 'node:sqlite';

/** Takes the write lock at its start, so that nobody writes between a look-up and its change. */
export function inTransaction<Result>(db: DatabaseSync, change: () => Result): Result {
  db.exec('BEGIN IMMEDIATE');
  try {
    const result = change();
    db.exec('COMMIT');
    return result;
  } catch (error) {
    // SQLite has already rolled back after some disk errors.
    if (db.isTransaction) db.exec('ROLLBACK');
    throw error;
  }
}
