/*
 * Stores generation jobs in SQLite and hands them out as GenerationJob objects. Each method goes
 * through `run`, which supplies the statements made by prepareStatements. Writes pass a partial
 * record through mergeJob, toRow and a single upsert, whose returned row readJob turns back into a
 * job. Creating, claiming and saving wrap their work in `change`, so that the lookup and the write
 * that depends on it share one transaction. A caller claims a job id before submitting it, and
 * goes on only if `claimed` is true.
 */
import { randomUUID } from 'node:crypto';
import type { DatabaseSync, SQLInputValue, SQLOutputValue } from 'node:sqlite';
import { clamp } from '../../shared/clamp.ts';
import { Failure } from '../../shared/failure.ts';
import { asObject, listOf } from '../../shared/fields.ts';
import { parseJson } from '../../shared/parse-json.ts';
import type { AppDatabase } from './database.ts';
import {
  GENERATION_JOB_STATUSES,
  GENERATION_JOB_TYPES,
  type GenerationJob,
  type JobMetadata,
} from './generation-job.ts';
import { type HealthThresholds, healthReport } from './generation-job-health.ts';
import { inTransaction } from './transaction.ts';

export type { GenerationJob };

/**
 * The fields of a job that a caller wants to store. A field that is present but empty clears the
 * stored value.
 */
export type GenerationJobRecord = {
  /**
   * Null is allowed beside a missing field, so that a caller can clear a column explicitly.
   */
  [Field in keyof GenerationJob]?: GenerationJob[Field] | null;
} & {
  /**
   * Other names for `provider` and `model`, used by mergeJob only when those are null or missing.
   */
  providerLabel?: string;
  modelId?: string;
};

interface GenerationJobClaim {
  job: GenerationJob;
  /** True when the caller may submit the job; false when another request already has. */
  claimed: boolean;
  /** True when the job id already belongs to a different request. */
  conflict?: true;
}

/**
 * The single list of columns, from which the select, insert and update are built. The Record type
 * makes the compiler demand an entry for each new field of GenerationJob; the table needs the
 * matching column too.
 */
const COLUMNS: Record<keyof GenerationJob, string> = {
  jobId: 'job_id',
  workflowId: 'workflow_id',
  nodeId: 'node_id',
  attempt: 'attempt',
  runId: 'run_id',
  type: 'type',
  status: 'status',
  phase: 'phase',
  providerId: 'provider_id',
  provider: 'provider_label',
  model: 'model_id',
  providerTaskId: 'provider_task_id',
  providerTaskKind: 'provider_task_kind',
  providerState: 'provider_state',
  label: 'label',
  detail: 'detail',
  errorMessage: 'error_message',
  prompt: 'prompt',
  inputSignature: 'input_signature',
  resultUrl: 'result_url',
  resultUrls: 'result_urls_json',
  providerGeneration: 'provider_generation_json',
  metadata: 'metadata_json',
  createdAt: 'created_at',
  startedAt: 'started_at',
  updatedAt: 'updated_at',
  completedAt: 'completed_at',
};

/**
 * Has the same order as Object.values(COLUMNS), which the upsert relies on to pair each column
 * with its placeholder.
 */
const FIELDS = Object.keys(COLUMNS) as (keyof GenerationJob)[];
/**
 * The aliases, such as `job_id AS jobId`, give rows the field names of a job, so that readJob
 * needs no mapping.
 */
const SELECTED = FIELDS.map((field) => `${COLUMNS[field]} AS ${field}`).join(', ');
/**
 * What an upsert overwrites in an existing row. The creation time is left out, so a later save
 * can't change it.
 */
const REPLACED = Object.values(COLUMNS).filter(
  (name) => name !== 'job_id' && name !== 'created_at',
);

type Row = Record<string, SQLOutputValue>;
export type GenerationJobs = ReturnType<typeof createGenerationJobs>;

export function createGenerationJobs(database: AppDatabase) {
  // Statements belong to the connection that prepared them. Take them from `run` on each call and
  // don't keep them, or they fail once the database has been opened anew.
  const run = database.forRepository('generation-jobs-', prepareStatements);

  return {
    createGenerationJob: (record: GenerationJobRecord) =>
      run('create', ({ change, insert }) => change(() => insert(record))),

    /**
     * Reserves a job before it is sent to the provider, so that the same job id is never submitted
     * twice.
     */
    claimGenerationJob: (record: GenerationJobRecord, { staleAfterMs = 15_000 } = {}) =>
      run(
        'claim',
        ({ change, find, insert, update }): GenerationJobClaim =>
          change(() => {
            // Merged without the stored job, to get a trimmed id and the default type for the
            // comparison. A record without a job id gets a random one here, which is then passed
            // to insert so that it isn't drawn a second time.
            const requested = mergeJob(record);
            const stored = find(requested.jobId);
            if (!stored)
              return { job: insert({ ...record, jobId: requested.jobId }), claimed: true };
            // This comes before the check for staleness, so that an abandoned reservation is never
            // handed to a different request.
            if (!isSameRequest(requested, stored))
              return { job: stored, claimed: false, conflict: true };
            if (!isStaleUnsubmitted(stored, staleAfterMs)) return { job: stored, claimed: false };
            // Dropping the caller's updatedAt makes mergeJob set the current time. This renews the
            // reservation: another claim within the next 15 s, by default, is refused.
            return { job: update({ ...record, updatedAt: undefined }, stored), claimed: true };
          }),
      ),

    saveGenerationJob: (record: GenerationJobRecord) =>
      run('save', ({ change, find, insert, update }) =>
        change(() => {
          // A record without a job id finds nothing and is inserted under a new id.
          const stored = find(text(record.jobId));
          return stored ? update(record, stored) : insert(record);
        }),
      ),

    getGenerationJob: (jobId: string) => run('get', ({ find }) => find(text(jobId))),

    findLatestGenerationJob: (nodeId: string, { workflowId }: { workflowId?: string } = {}) =>
      run('find-latest', ({ latestOfNode, latestAttempt }) => {
        // A blank workflowId counts as none, and the search then covers the node in all workflows.
        const [node, workflow] = [text(nodeId), text(workflowId)];
        return readJob(workflow ? latestAttempt.get(workflow, node) : latestOfNode.get(node));
      }),

    listGenerationJobs: ({ workflowId, limit }: { workflowId?: string; limit?: unknown } = {}) =>
      run('list', ({ ofWorkflow }) => readJobs(ofWorkflow.all(text(workflowId), listLimit(limit)))),

    listGenerationJobsForNode: (workflowId: string, nodeId: string) =>
      run('list-node', ({ ofNode }) => readJobs(ofNode.all(text(workflowId), text(nodeId)))),

    listRecoverableGenerationJobs: ({ limit }: { limit?: unknown } = {}) =>
      run('list-recoverable', ({ recoverable }) => readJobs(recoverable.all(listLimit(limit)))),

    /** All queued and running jobs, whether they have reached their provider or not. */
    listUnfinishedGenerationJobs: () =>
      run('list-unfinished', ({ unfinished }) => readJobs(unfinished.all())),

    /** The jobs marked with `awaitsLate` that have ended, and began after the given time. */
    listAwaitingLateResults: (since: string) =>
      run('list-late', ({ awaitingLate }) => readJobs(awaitingLate.all(since))),

    getGenerationJobHealthReport: (thresholds: HealthThresholds = {}) =>
      run('health-report', ({ unfinished, sharedTasks }) =>
        healthReport(readJobs(unfinished.all()), sharedTasks.all(), thresholds),
      ),
  };
}

function prepareStatements(db: DatabaseSync) {
  const select = (rest: string) => db.prepare(`SELECT ${SELECTED} FROM generation_jobs ${rest}`);
  const byId = select('WHERE job_id = ?');
  // MAX yields null for a node without jobs, which insert turns into attempt 1.
  const lastAttempt = db.prepare(
    'SELECT MAX(attempt) AS attempt FROM generation_jobs WHERE workflow_id = ? AND node_id = ?',
  );
  // Serves both insert and update. Only a known job_id leads to the update; an attempt already
  // taken by another job of the node still throws. RETURNING gives the row as it is now stored,
  // including the created_at that was kept.
  const upsert = db.prepare(
    `INSERT INTO generation_jobs (${Object.values(COLUMNS).join(', ')})
     VALUES (${FIELDS.map((field) => `:${field}`).join(', ')})
     ON CONFLICT (job_id) DO UPDATE
     SET ${REPLACED.map((column) => `${column} = excluded.${column}`).join(', ')}
     RETURNING ${SELECTED}`,
  );
  const write = (job: GenerationJob) => readJob(upsert.get(toRow(job)))!;

  return {
    change: <Result>(work: () => Result) => inTransaction(db, work),
    find: (jobId: string) => readJob(byId.get(jobId)),
    insert(record: GenerationJobRecord) {
      const job = mergeJob(record);
      const last = lastAttempt.get(job.workflowId, job.nodeId)?.attempt;
      // A given number is used as it is. Otherwise the next one follows the highest so far: after
      // attempts 1 and 3 it is 4.
      const attempt = Number.isFinite(record.attempt) ? record.attempt! : Number(last ?? 0) + 1;
      return write({ ...job, attempt });
    },
    // The stored attempt is put last, so that no save can renumber a job.
    update: (record: GenerationJobRecord, stored: GenerationJob) =>
      write({ ...mergeJob(record, stored), attempt: stored.attempt }),

    latestAttempt: select(
      'WHERE workflow_id = ? AND node_id = ? ORDER BY attempt DESC, updated_at DESC LIMIT 1',
    ),
    latestOfNode: select('WHERE node_id = ? ORDER BY updated_at DESC, rowid DESC LIMIT 1'),
    ofWorkflow: select('WHERE workflow_id = ? ORDER BY updated_at DESC, rowid DESC LIMIT ?'),
    ofNode: select('WHERE workflow_id = ? AND node_id = ? ORDER BY attempt DESC'),
    recoverable: select(
      `WHERE status IN ('queued', 'running') AND provider_task_id <> ''
       ORDER BY updated_at, rowid LIMIT ?`,
    ),
    unfinished: select("WHERE status IN ('queued', 'running') ORDER BY updated_at, rowid"),
    awaitingLate: select(
      `WHERE status IN ('succeeded', 'failed') AND created_at > ?
       AND metadata_json LIKE '%"awaitsLate":true%'`,
    ),
    sharedTasks: db.prepare(
      `SELECT provider_id AS providerId, provider_task_id AS providerTaskId, COUNT(*) AS jobCount
       FROM generation_jobs WHERE provider_task_id <> ''
       GROUP BY provider_id, provider_task_id HAVING COUNT(*) > 1
       ORDER BY jobCount DESC, provider_task_id`,
    ),
  };
}

/**
 * Combines a record with the stored job. Every field of the record replaces the stored one, even if
 * it is empty.
 */
function mergeJob(
  { providerLabel, modelId, ...record }: GenerationJobRecord,
  stored?: GenerationJob,
): Omit<GenerationJob, 'attempt'> {
  // A blank id falls back to the stored one, so a save may carry just the job id. A new job must
  // name both.
  const workflowId = text(record.workflowId) || stored?.workflowId;
  const nodeId = text(record.nodeId) || stored?.nodeId;
  if (!workflowId || !nodeId) {
    throw new Failure('Generation jobs require workflowId and nodeId');
  }
  // `record` is a copy made by the destructuring above, so the caller's object stays unchanged.
  if (providerLabel) record.provider ??= providerLabel;
  if (modelId) record.model ??= modelId;
  const now = new Date().toISOString();
  // The order matters. The record overrides the stored job, even with undefined, which toRow
  // writes as null. The fields listed after the spreads are the exceptions: an empty or unknown
  // value there falls back to the stored one and then to a default. An empty `detail` is therefore
  // cleared, while an empty `startedAt` keeps its old value. Only updatedAt skips the stored value
  // and becomes the current time.
  return {
    ...stored,
    ...(record as Partial<GenerationJob>),
    jobId: text(record.jobId) || stored?.jobId || randomUUID(),
    workflowId,
    nodeId,
    type: GENERATION_JOB_TYPES.find((type) => type === record.type) ?? stored?.type ?? 'generation',
    status:
      GENERATION_JOB_STATUSES.find((status) => status === record.status) ??
      stored?.status ??
      'queued',
    resultUrls: Array.isArray(record.resultUrls) ? record.resultUrls : (stored?.resultUrls ?? []),
    providerGeneration: asObject(record.providerGeneration) ?? stored?.providerGeneration ?? {},
    metadata: (asObject(record.metadata) as JobMetadata) ?? stored?.metadata ?? {},
    createdAt: record.createdAt || stored?.createdAt || now,
    startedAt: record.startedAt || stored?.startedAt,
    updatedAt: record.updatedAt || now,
  };
}

/**
 * Compares what would be generated and where. Model names match regardless of case, and a missing
 * model equals an empty one. The JSON array keeps neighbouring values apart, so that 'a', 'bc'
 * differs from 'ab', 'c'.
 */
function isSameRequest(one: Omit<GenerationJob, 'attempt'>, other: GenerationJob) {
  const request = ({ workflowId, nodeId, type, model }: typeof one) =>
    JSON.stringify([workflowId, nodeId, type, (model ?? '').toLowerCase()]);
  return request(one) === request(other);
}

/** Whether a job was reserved but never submitted, because the process that reserved it ended. */
function isStaleUnsubmitted(job: GenerationJob, staleAfterMs: number) {
  const unfinished = job.status === 'queued' || job.status === 'running';
  const idleMs = Date.now() - Date.parse(job.updatedAt || job.createdAt);
  // A provider task id proves that the job was submitted, so however old it is, it can't be
  // claimed again. At exactly staleAfterMs a reservation already counts as stale.
  return unfinished && !job.providerTaskId && idleMs >= staleAfterMs;
}

/**
 * Builds the named parameters of the upsert, with a key for each field because a missing one must
 * clear its column. Undefined and '' both become null, and arrays and objects become JSON text.
 */
function toRow(job: GenerationJob) {
  const row: Record<string, SQLInputValue> = {};
  for (const field of FIELDS) {
    const value = job[field] ?? null;
    row[field] =
      typeof value === 'object' && value ? JSON.stringify(value) : value === '' ? null : value;
  }
  return row;
}

const readJobs = (rows: Row[]) => rows.map((row) => readJob(row)!);

/**
 * Leaves out null and empty columns, so that optional fields are absent rather than null. The
 * three JSON columns arrive as text in the spread and must be replaced after it; damaged ones
 * become an empty list or object, so the job still reads.
 */
function readJob(row: Row | undefined): GenerationJob | undefined {
  if (!row) return undefined;
  const known = Object.entries(row).filter(([, value]) => value !== null && value !== '');
  return {
    ...(Object.fromEntries(known) as unknown as GenerationJob),
    resultUrls: listOf(parseJson(row.resultUrls)),
    providerGeneration: asObject(parseJson(row.providerGeneration)) ?? {},
    metadata: (asObject(parseJson(row.metadata)) as JobMetadata) ?? {},
  };
}

const text = (value: unknown) => String(value ?? '').trim();

/**
 * Zero and anything that isn't a number become 200 before the clamp, so that 0 doesn't end up as
 * 1.
 */
const listLimit = (limit: unknown) => clamp(Math.trunc(Number(limit) || 200), 1, 1000);
