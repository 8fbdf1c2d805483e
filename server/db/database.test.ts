import {
  copyFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { type AppDatabase, openDatabase } from './database.ts';

let library: string;
const opened: AppDatabase[] = [];

beforeEach(() => {
  library = temporaryFolder('database');
  // Recoveries are logged as errors, which would clutter the output of tests that cause them on
  // purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  // `splice(0)` also empties the list for the next test. Some tests have closed their database
  // already, and closing it twice would throw.
  for (const database of opened.splice(0)) if (database.getDb().isOpen) database.getDb().close();
  vi.restoreAllMocks();
});

function open() {
  const database = openDatabase(library);
  opened.push(database);
  return database;
}

const file = (name = 'app.db') => join(library, name);
const backups = () => readdirSync(file('backups')).sort();
const versionOf = ({ getDb }: AppDatabase) =>
  getDb().prepare("SELECT value FROM app_meta WHERE key = 'schema_version'").get()?.value;

/**
 * Closing at the end writes the log into the file, so that the file alone is complete.
 */
function prepare(sql: string) {
  const db = new DatabaseSync(file());
  db.exec(
    `PRAGMA journal_mode = WAL; CREATE TABLE app_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL); ${sql}`,
  );
  db.close();
}

/** A test repository. Each error in `faults` makes one of its next writes fail. */
function notesOf(database: AppDatabase) {
  const faults: string[] = [];
  const run = database.forRepository('notes-', (db) => ({
    add: db.prepare("INSERT INTO app_meta (key, value) VALUES (?, '')"),
    all: db.prepare("SELECT key FROM app_meta WHERE key LIKE 'note %' ORDER BY key"),
  }));
  return {
    faults,
    add: (text: string) =>
      run('add', ({ add }) => {
        // Taken before the insert, so a failed attempt writes nothing. The repetition by
        // `runWithRecovery` takes the next fault, or succeeds if there is none.
        const fault = faults.shift();
        if (fault) throw new Error(fault);
        add.run(`note ${text}`);
      }),
    list: () => run('list', ({ all }) => all.all().map(({ key }) => key)),
  };
}

test('a fresh library gets its database and a backup of the start', () => {
  const database = open();
  expect(versionOf(database)).toBe('3');
  expect(backups()).toEqual([
    expect.stringMatching(/^app-pre-migration-v0-to-v3-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.db$/),
  ]);
  const settings = ['journal_mode', 'foreign_keys', 'busy_timeout'].map(
    (name) => Object.values(database.getDb().prepare(`PRAGMA ${name}`).get()!)[0],
  );
  expect(settings).toEqual(['wal', 1, 5000]);

  // The version is now current, so opening again must not add a backup.
  database.getDb().close();
  open();
  expect(backups()).toHaveLength(1);
});

test('an older database is backed up whole and brought forward', () => {
  prepare(`INSERT INTO app_meta VALUES ('schema_version', '1');
    CREATE TABLE chats (id TEXT PRIMARY KEY); INSERT INTO chats VALUES ('old chat')`);
  const database = open();
  expect(versionOf(database)).toBe('3');
  expect(database.getDb().prepare('SELECT id FROM chats').all()).toEqual([{ id: 'old chat' }]);
  // Preparing this statement throws if the migration hasn't created the table.
  database.getDb().prepare('SELECT * FROM generation_jobs').all();

  const [backup, ...others] = backups();
  expect(others).toEqual([]);
  expect(backup).toContain('pre-migration-v1-to-v3');
  const before = new DatabaseSync(file(`backups/${backup}`));
  expect(before.prepare('SELECT id FROM chats').all()).toEqual([{ id: 'old chat' }]);
  before.close();
});

test('a database that cannot be brought forward stays as it was', () => {
  // The table has the name of one of the application's tables but none of its columns, so the
  // migration fails.
  prepare('CREATE TABLE generation_jobs (of_another_program TEXT)');
  expect(() => openDatabase(library)).toThrow(/Cannot open the database .*app\.db: no such column/);
  const db = new DatabaseSync(file());
  const tables = db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name");
  // These are just the tables that were prepared: the failed attempt has left none of its own.
  expect(tables.all().map(({ name }) => name)).toEqual(['app_meta', 'generation_jobs']);
  db.close();
});

test('a version that is no number ends the start and touches nothing', () => {
  prepare("INSERT INTO app_meta VALUES ('schema_version', 'abc')");
  // The files can be compared byte by byte because `prepare` has already switched to WAL mode,
  // which is recorded in the file itself.
  const before = readFileSync(file());
  expect(() => openDatabase(library)).toThrow('Invalid schema version in app_meta');
  expect(readFileSync(file()).equals(before)).toBe(true);
  expect(backups()).toEqual([]);
});

test('the database of a newer application keeps its version', () => {
  prepare("INSERT INTO app_meta VALUES ('schema_version', '4')");
  expect(versionOf(open())).toBe('4');
  expect(backups()).toEqual([]);
});

test('a file that is no database is kept twice and replaced', () => {
  writeFileSync(file(), 'garbage '.repeat(1000));
  expect(versionOf(open())).toBe('3');
  // The first is the copy made before any repair, the second is the original, renamed when opening
  // it without its log failed too.
  const kept = [
    backups().find((name) => name.startsWith('app-corrupt-')),
    readdirSync(library).find((name) => name.startsWith('app.db.corrupt-')),
  ];
  for (const name of kept) expect(name).toBeDefined();
  expect(readFileSync(file(`backups/${kept[0]}`), 'utf8')).toContain('garbage');
  expect(readFileSync(file(kept[1]), 'utf8')).toContain('garbage');
});

function addJobs(database: AppDatabase, count: number) {
  const add = database
    .getDb()
    .prepare(
      "INSERT INTO generation_jobs (job_id, workflow_id, node_id, type, status, created_at, updated_at) VALUES (?, 'w', ?, 'image', 'running', '', ?)",
    );
  // The long text lets only about a dozen rows fit on a page of 4096 bytes, so the rows spread
  // over many pages and one lost page costs few of them.
  for (let job = 0; job < count; job++) add.run(`job ${job}`, `node ${job}`, 'x'.repeat(300));
  database.getDb().close();
}

test.each([
  {
    damage: 'a page of zeros',
    change(bytes: Buffer) {
      // A table row stores its columns without separators, so this text finds the row itself and
      // not an index entry. Shifting by 12 bits divides by the page size of 4096: offset 90,000 is
      // on page 21, which covers the bytes from 86,016 up to 90,112.
      const page = bytes.indexOf('job 250wnode') >> 12;
      return bytes.fill(0, page << 12, (page + 1) << 12);
    },
    readable: ['job 0', 'job 499'],
  },
  {
    damage: 'an incomplete copy',
    // 40,000 is no multiple of 4096, so the file also ends in the middle of a page. The last rows
    // may be lost, so only the first is expected.
    change: (bytes: Buffer) => bytes.subarray(0, -40_000),
    readable: ['job 0'],
  },
])('$damage costs only its own rows', ({ change, readable }) => {
  addJobs(open(), 500);
  writeFileSync(file(), change(readFileSync(file())));

  const jobs = open().getDb().prepare('SELECT job_id FROM generation_jobs').all();
  // Some rows must be missing, or the damage would have missed the table, but most must have been
  // carried over.
  expect(jobs.length).toBeGreaterThan(300);
  expect(jobs.length).toBeLessThan(500);
  for (const job_id of readable) expect(jobs).toContainEqual({ job_id });
  expect(readdirSync(library).filter((name) => name.startsWith('app.db.corrupt-'))).toHaveLength(1);
});

test('a log that does not belong to the database is set aside, and the database stays', () => {
  const filled = (name: string, rows: number) => {
    const db = new DatabaseSync(file(name));
    // Without automatic checkpoints, changes stay in the log until the test moves them.
    db.exec(`PRAGMA journal_mode = WAL; PRAGMA wal_autocheckpoint = 0;
      CREATE TABLE t (v TEXT); CREATE INDEX i ON t (v)`);
    db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    const add = db.prepare('INSERT INTO t VALUES (?)');
    db.exec('BEGIN');
    for (let row = 0; row < rows; row++) add.run(`${name} ${row} ${'x'.repeat(200)}`);
    db.exec('COMMIT');
    return db;
  };
  filled('app.db', 2000).close();
  const other = filled('other.db', 300);
  // Empties the log, so that afterwards it holds only the pages changed by the update of the last
  // ten rows.
  other.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  other.exec("UPDATE t SET v = v || 'y' WHERE rowid > 290");
  // Must happen before `other` is closed, because closing removes its log. The log is valid in
  // itself, so SQLite applies its pages to a database they don't fit.
  copyFileSync(file('other.db-wal'), file('app.db-wal'));
  other.close();

  const database = open();
  // All rows are there because the file was sound once the log was removed. The log itself is kept
  // beside the copy in the backups.
  expect(database.getDb().prepare('SELECT COUNT(*) AS rows FROM t').get()).toEqual({ rows: 2000 });
  expect(backups().filter((name) => name.startsWith('app-corrupt-'))).toEqual([
    expect.stringMatching(/\.db$/),
    expect.stringMatching(/\.db-wal$/),
  ]);
});

test.each([
  { failure: 'a full disk', pragma: 'max_page_count = 1' },
  { failure: 'a database that turned read-only', pragma: 'query_only = 1' },
])('after $failure the database is opened anew, with all that was committed', ({ pragma }) => {
  const database = open();
  const notes = notesOf(database);
  notes.add('1');
  const before = database.getDb();
  // Both limits belong to this connection only, so the new one is free of them. The page limit
  // can't go below the present size, which means that the file can't grow.
  before.exec(`PRAGMA ${pragma}`);
  // Needs about 25 new pages, more than the limited file can take.
  const long = '2'.repeat(100_000);
  notes.add(long);
  expect(before.isOpen).toBe(false);
  expect(notes.list()).toEqual(['note 1', `note ${long}`]);

  const backup = backups().find((name) => name.startsWith('app-notes-add-'));
  const copy = new DatabaseSync(file(`backups/${backup}`));
  // The backup is made before the repetition, so it holds only the first note.
  expect(copy.prepare("SELECT key FROM app_meta WHERE key LIKE 'note %'").all()).toHaveLength(1);
  copy.close();
});

test('a second disk error and every other error reach the caller', () => {
  const notes = notesOf(open());
  // The first error starts a recovery with a backup. The second hits the repetition, which isn't
  // tried again.
  notes.faults.push('database or disk is full', 'database or disk is full');
  expect(() => notes.add('1')).toThrow('database or disk is full');
  expect(backups().filter((name) => name.includes('notes-add'))).toHaveLength(1);

  notes.add('1');
  expect(() => notes.add('1')).toThrow('UNIQUE constraint failed');
  // One backup is from the start and one from the disk error. The violated constraint has added
  // none, since a new connection wouldn't help.
  expect(backups()).toHaveLength(2);
});

test('a database that could not be opened anew is tried again by the next call', () => {
  const notes = notesOf(open());
  notes.add('1');
  renameSync(file(), file('elsewhere'));
  // A folder in the place of the file makes connecting fail, so the recovery ends with the old
  // connection closed.
  mkdirSync(file());
  notes.faults.push('disk I/O error');
  expect(() => notes.add('2')).toThrow('unable to open database file');
  rmdirSync(file());
  renameSync(file('elsewhere'), file());
  // `getDb` sees the closed connection and connects again, and the repository prepares its
  // statements anew for it.
  expect(notes.list()).toEqual(['note 1']);
});
