import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { messageOf } from '../../shared/failure.ts';
import { inTransaction } from './transaction.ts';

/** How many row ids after a damaged page are tried one by one, before the steps become larger. */
const SINGLE_STEPS = 2000;
const LAST_ROW_ID = Number.MAX_SAFE_INTEGER;

interface Table {
  name: string;
  sql: string;
}

/** Copies the tables of a damaged database into an empty one, with all rows that can still be read. */
export function rescueRows(damagedPath: string, target: DatabaseSync): 'all' | 'some' | 'nothing' {
  let damaged: DatabaseSync | undefined;
  try {
    damaged = new DatabaseSync(damagedPath, { readOnly: true, defensive: false });
    // Without this, SQLite refuses to read a file that is shorter than its header says.
    damaged.exec('PRAGMA writable_schema = ON');
    const source = damaged;
    const schema = source
      .prepare(
        "SELECT type, name, sql FROM sqlite_schema WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%'",
      )
      .all() as unknown as (Table & { type: string })[];
    // Tables must be created before their indexes.
    for (const { sql } of schema.toSorted(
      (a, b) => Number(b.type === 'table') - Number(a.type === 'table'),
    )) {
      target.exec(sql);
    }
    const tables = schema.filter(({ type }) => type === 'table');
    const areWhole = inTransaction(target, () =>
      tables.map(({ name }) => rescueTable(source, target, name)),
    );
    return areWhole.every(Boolean) ? 'all' : 'some';
  } catch (error) {
    console.error('[Database] the damaged database could not be read:', messageOf(error));
    return 'nothing';
  } finally {
    damaged?.close();
  }
}

/** Copies the rows of a table. Returns whether all of them could be read. */
function rescueTable(source: DatabaseSync, target: DatabaseSync, name: string) {
  const table = `"${name.replaceAll('"', '""')}"`;
  // NOT INDEXED reads the table itself, since an index may be what is damaged.
  const rowsFrom = source.prepare(
    `SELECT rowid AS rescued_id, * FROM ${table} NOT INDEXED WHERE rowid >= ? ORDER BY rowid`,
  );
  let isWhole = true;
  let next = 0;

  /** Copies rows up to the next damaged page. Returns whether it has reached the end of the table. */
  function copyFrom(start: number) {
    try {
      for (const { rescued_id: id, ...row } of rowsFrom.iterate(start)) {
        isWhole = insert(target, table, row as Record<string, SQLInputValue>) && isWhole;
        next = Number(id) + 1;
      }
      return true;
    } catch {
      return false;
    }
  }

  while (!copyFrom(next)) {
    isWhole = false;
    const damagedAt = next;
    for (let tries = 1; next === damagedAt; tries++) {
      const doublings = Math.max(0, tries - SINGLE_STEPS);
      const start = damagedAt + (tries - doublings) * 2 ** doublings;
      if (start > LAST_ROW_ID || copyFrom(start)) return false;
    }
  }
  return isWhole;
}

function insert(target: DatabaseSync, table: string, row: Record<string, SQLInputValue>) {
  const columns = Object.keys(row).map((column) => `"${column.replaceAll('"', '""')}"`);
  const places = columns.map(() => '?').join();
  const statement = target.prepare(
    `INSERT OR IGNORE INTO ${table} (${columns.join()}) VALUES (${places})`,
  );
  return statement.run(...Object.values(row)).changes === 1;
}
