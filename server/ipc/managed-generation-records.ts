import { join } from 'node:path';
import type { SQLInputValue } from 'node:sqlite';
import type {
  ManagedFailure,
  ManagedGeneration,
  ManagedResult,
  NewGeneration,
} from '../../shared/managed-generations.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../../shared/services/paid-request.ts';
import { openWithRecovery } from '../db/database-file.ts';
import { makeFolder } from '../utils/files.ts';
import { type LivingProcesses, NO_OTHER_PROCESS } from '../utils/living-processes.ts';

export type ManagedGenerationRecords = ReturnType<typeof openManagedGenerationRecords>;

/** A generation with the name of the process that runs it. */
type StoredGeneration = ManagedGeneration & { process: string | null };

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS managed_generations (
    jobId TEXT PRIMARY KEY, runId TEXT, workflowId TEXT, nodeId TEXT, type TEXT, model TEXT,
    prompt TEXT, startedAt TEXT, updatedAt TEXT, status TEXT, userId TEXT, providerTaskId TEXT,
    providerTaskKind TEXT, result TEXT, failure TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS managed_generations_node ON managed_generations (nodeId);
`;

const INTERRUPTED: ManagedFailure = {
  message: `Morlavex stopped before the model service answered. ${MAY_HAVE_BEEN_CHARGED}`,
  code: 'GENERATION_INTERRUPTED',
};

/** Columns that older versions of the file lack. */
const LATER_COLUMNS = { waits: 'INTEGER', process: 'TEXT' };

/**
 * Opens the records of generations with managed models. Each is written before its request is sent.
 * Generations without a task id can't be continued once their process has ended, so they are marked as
 * finished, if `findResult` finds a saved result, or as failed.
 */
export function openManagedGenerationRecords(
  libraryDir: string,
  findResult: (generation: ManagedGeneration) => ManagedResult | undefined = () => undefined,
  processes: LivingProcesses = NO_OTHER_PROCESS,
) {
  const backupsDir = join(libraryDir, 'backups');
  makeFolder(backupsDir);
  const db = openWithRecovery(join(libraryDir, 'managed-generations.db'), backupsDir);
  db.exec(SCHEMA);
  const columns = db.prepare('PRAGMA table_info(managed_generations)').all();
  for (const [column, type] of Object.entries(LATER_COLUMNS)) {
    if (columns.some(({ name }) => name === column)) continue;
    db.exec(`ALTER TABLE managed_generations ADD COLUMN ${column} ${type}`);
  }

  const now = () => new Date().toISOString();
  const select = (condition: string) => {
    const statement = db.prepare(`SELECT * FROM managed_generations WHERE ${condition}`);
    return (...values: SQLInputValue[]) => statement.all(...values).map(readRow);
  };
  const byJob = select('jobId = ?');
  const byNode = select(
    "nodeId = ?1 AND (?2 = '' OR workflowId = ?2) ORDER BY startedAt DESC, rowid DESC",
  );
  const openTasks = select(
    // The user id is empty if there was no key when the task began. Any account may have ordered it.
    "status = 'running' AND providerTaskId <> '' AND userId IN (?, '') ORDER BY startedAt",
  );
  const insert = db.prepare(
    `INSERT OR IGNORE INTO managed_generations
      (jobId, runId, workflowId, nodeId, type, model, prompt, startedAt, updatedAt, process,
        status)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'running')`,
  );
  const setTask = db.prepare(
    `UPDATE managed_generations
      SET userId = ?, providerTaskId = ?, providerTaskKind = ?, updatedAt = ?
      WHERE jobId = ?`,
  );
  const setWaits = db.prepare('UPDATE managed_generations SET waits = ? WHERE jobId = ?');
  const setResult = db.prepare(
    `UPDATE managed_generations
      SET status = 'succeeded', result = ?, failure = NULL, updatedAt = ?
      WHERE jobId = ?`,
  );
  const setFailure = db.prepare(
    `UPDATE managed_generations
      SET status = 'failed', failure = ?, updatedAt = ? WHERE jobId = ?`,
  );
  const setProcess = db.prepare(
    'UPDATE managed_generations SET process = ? WHERE jobId = ? AND process IS ?',
  );
  const withoutTask = select("status = 'running' AND providerTaskId IS NULL");
  const runningOfNode = select("nodeId = ? AND status = 'running'");

  /** Ends the generations without a task whose process has ended, since nobody can be asked for them. */
  function endInterrupted() {
    for (const generation of withoutTask()) {
      if (generation.process && processes.isRunning(generation.process)) continue;
      const result = findResult(generation);
      if (result) setResult.run(JSON.stringify(result), now(), generation.jobId);
      else setFailure.run(JSON.stringify(INTERRUPTED), now(), generation.jobId);
    }
  }
  endInterrupted();

  return {
    endInterrupted,
    /** Whether the node has an unfinished generation whose process has ended. */
    hasLeft: (nodeId: string) =>
      runningOfNode(nodeId).some(
        ({ process }) => process !== null && !processes.isRunning(process),
      ),
    /**
     * Makes this process responsible for an unfinished generation. Returns false if another running
     * process is.
     */
    claim({ jobId, process }: StoredGeneration) {
      const { own = null } = processes;
      const isElsewhere = process !== null && process !== own && processes.isRunning(process);
      return !isElsewhere && setProcess.run(own, jobId, process).changes === 1;
    },
    /** Adds a record. Returns false if the job already has one. */
    begin({ jobId, runId, workflowId, nodeId, type, model, prompt }: NewGeneration) {
      const time = now();
      const process = processes.own ?? null;
      const row = [jobId, runId, workflowId, nodeId, type, model, prompt, time, time, process];
      return insert.run(...row).changes === 1;
    },
    keepTask(
      jobId: string,
      userId: string,
      task: { providerTaskId: string; providerTaskKind: string },
    ) {
      setTask.run(userId, task.providerTaskId, task.providerTaskKind, now(), jobId);
    },
    keepWaits(jobId: string, waits: number) {
      setWaits.run(waits, jobId);
    },
    succeed(jobId: string, result: ManagedResult) {
      setResult.run(JSON.stringify(result), now(), jobId);
    },
    fail(jobId: string, failure: ManagedFailure) {
      setFailure.run(JSON.stringify(failure), now(), jobId);
    },
    find: (jobId: string) => byJob(jobId)[0],
    /** The node's generations, newest first. */
    ofNode: (nodeId: string, workflowId = '') => byNode(nodeId, workflowId),
    /** The account's tasks that haven't finished yet. */
    openTasksOf: (userId: string) => openTasks(userId),
    close: () => db.close(),
  };
}

function readRow({ result, failure, ...row }: Record<string, unknown>) {
  return {
    ...row,
    result: result ? JSON.parse(String(result)) : null,
    failure: failure ? JSON.parse(String(failure)) : null,
  } as StoredGeneration;
}
