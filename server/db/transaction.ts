import type { DatabaseSync } from 'node:sqlite';

/**
 * Runs a change in a transaction. It takes the write lock at the start, so that no other process
 * can write between a query and the change based on it.
 */
export function inTransaction<Result>(db: DatabaseSync, change: () => Result): Result {
  db.exec('BEGIN IMMEDIATE');
  try {
    const result = change();
    db.exec('COMMIT');
    return result;
  } catch (error) {
    // After some disk errors SQLite has already rolled back by itself.
    if (db.isTransaction) db.exec('ROLLBACK');
    throw error;
  }
}
