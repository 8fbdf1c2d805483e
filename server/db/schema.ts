/*
 * Creates and upgrades the SQLite tables for chats, agent messages and generation jobs. The
 * version stored in app_meta decides the path: an older database is backed up and migrated in one
 * transaction, then gets its extra indexes; a current one only gets the indexes; a newer one gets
 * neither. The number of migration steps is the version this code knows, so the two can't drift
 * apart.
 */
import type { DatabaseSync } from 'node:sqlite';
import { Failure, messageOf } from '../../shared/failure.ts';
import { inTransaction } from './transaction.ts';

/**
 * The migrations: step n upgrades a database from version n - 1 to n. Released steps must never be
 * changed.
 */
const STEPS = [
  `CREATE TABLE IF NOT EXISTS chats (
    id TEXT PRIMARY KEY,
    workflow_id TEXT NOT NULL,
    workflow_title_snapshot TEXT NOT NULL,
    thread_id TEXT NOT NULL UNIQUE,
    title TEXT NOT NULL DEFAULT 'New Chat',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    last_opened_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_chats_workflow_id ON chats (workflow_id);
  CREATE INDEX IF NOT EXISTS idx_chats_last_opened_at ON chats (last_opened_at DESC);
  CREATE INDEX IF NOT EXISTS idx_chats_workflow_last_opened
    ON chats (workflow_id, last_opened_at DESC);`,

  `CREATE TABLE IF NOT EXISTS new_agent_chat_messages (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL,
    workflow_id TEXT,
    run_id TEXT,
    role TEXT NOT NULL CHECK (role IN ('user', 'assistant', 'tool')),
    content TEXT NOT NULL,
    attachments_json TEXT NOT NULL DEFAULT '[]',
    metadata_json TEXT NOT NULL DEFAULT '{}',
    message_order INTEGER NOT NULL,
    generation_id TEXT,
    created_at TEXT NOT NULL
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_new_agent_chat_messages_order
    ON new_agent_chat_messages (conversation_id, message_order);
  CREATE INDEX IF NOT EXISTS idx_new_agent_chat_messages_conversation
    ON new_agent_chat_messages (conversation_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_new_agent_chat_messages_generation
    ON new_agent_chat_messages (generation_id);`,

  `CREATE TABLE IF NOT EXISTS generation_jobs (
    job_id TEXT PRIMARY KEY,
    workflow_id TEXT NOT NULL,
    node_id TEXT NOT NULL,
    attempt INTEGER NOT NULL DEFAULT 1,
    run_id TEXT,
    type TEXT NOT NULL CHECK (type IN ('image', 'video', 'generation')),
    status TEXT NOT NULL
      CHECK (status IN ('queued', 'running', 'succeeded', 'failed', 'cancelled')),
    phase TEXT,
    provider_id TEXT,
    provider_label TEXT,
    model_id TEXT,
    provider_task_id TEXT,
    provider_task_kind TEXT,
    provider_state TEXT,
    label TEXT,
    detail TEXT,
    error_message TEXT,
    prompt TEXT,
    input_signature TEXT,
    result_url TEXT,
    result_urls_json TEXT NOT NULL DEFAULT '[]',
    provider_generation_json TEXT NOT NULL DEFAULT '{}',
    metadata_json TEXT NOT NULL DEFAULT '{}',
    created_at TEXT NOT NULL,
    started_at TEXT,
    updated_at TEXT NOT NULL,
    completed_at TEXT
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_generation_jobs_attempt
    ON generation_jobs (workflow_id, node_id, attempt);
  CREATE INDEX IF NOT EXISTS idx_generation_jobs_workflow_status
    ON generation_jobs (workflow_id, status, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_generation_jobs_node ON generation_jobs (node_id, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_generation_jobs_provider_task
    ON generation_jobs (provider_id, provider_task_id);`,
];

/**
 * The backend looks for unfinished jobs every half minute. Without these indexes it would read all jobs each
 * time. They change no data, so they need no migration.
 */
const INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_generation_jobs_unfinished
    ON generation_jobs (updated_at) WHERE status IN ('queued', 'running');
  CREATE INDEX IF NOT EXISTS idx_generation_jobs_created_at ON generation_jobs (created_at);`;

/**
 * Appending a step is all that raises the version. With the three steps above it is 3.
 */
const SCHEMA_VERSION = STEPS.length;

/**
 * Creates or upgrades the tables. A database of a newer version is left unchanged, since otherwise
 * that version would migrate it a second time.
 */
export function initializeDatabase(db: DatabaseSync, backUp: (reason: string) => void) {
  // Has to come before versionOf, whose query would fail in a new database without this table.
  db.exec('CREATE TABLE IF NOT EXISTS app_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL)');
  const version = versionOf(db);
  if (version < SCHEMA_VERSION) migrate(db, version, backUp);
  // The variable still holds the version from before the migration, so an upgraded database passes
  // as well (1 <= 3). The order matters: the indexes need generation_jobs, which step 3 creates.
  if (version <= SCHEMA_VERSION) addIndexes(db);
}

/**
 * Runs outside the transaction of the migration, so a failure here doesn't undo the new tables. IF
 * NOT EXISTS makes each repetition harmless.
 */
function addIndexes(db: DatabaseSync) {
  try {
    db.exec(INDEXES);
  } catch (error) {
    // A full disk must not keep the library closed.
    console.warn('[Database] The indexes are added at the next start:', messageOf(error));
  }
}

/**
 * The backup comes first and its errors are not caught, so without it no table is changed. A new
 * database passes through here too, with the reason pre-migration-v0-to-v3.
 */
function migrate(db: DatabaseSync, version: number, backUp: (reason: string) => void) {
  backUp(`pre-migration-v${version}-to-v${SCHEMA_VERSION}`);
  // The steps and the new version number are committed together. If step 3 fails, step 2 is undone
  // too and the old number stays, so the next start begins at the same point.
  inTransaction(db, () => {
    STEPS.forEach((step, index) => {
      // The index counts from 0, versions from 1. From version 1, index 0 is skipped (1 > 1 is
      // false), and indexes 1 and 2 run steps 2 and 3.
      if (index + 1 > version) db.exec(step);
    });
    db.prepare("INSERT OR REPLACE INTO app_meta (key, value) VALUES ('schema_version', ?)").run(
      String(SCHEMA_VERSION),
    );
  });
}

/**
 * A missing row counts as version 0. Text that is no number must throw: NaN would make both
 * comparisons in initializeDatabase false, and the database would open without its tables.
 */
function versionOf(db: DatabaseSync) {
  const row = db.prepare("SELECT value FROM app_meta WHERE key = 'schema_version'").get();
  const version = Number(row?.value ?? 0);
  if (!Number.isFinite(version)) throw new Failure('Invalid schema version in app_meta');
  return version;
}
