/*
 * Tests the job repository against a real SQLite database in a temporary folder. Each test gets
 * its own library, database and repository from beforeEach, so that attempts start at 1 and lists
 * hold only what the test added. Ages are simulated by writing timestamps in the past rather than
 * by faking the clock. Some tests go past the repository to the database itself, to damage a row
 * or to inspect a query plan.
 */
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { type AppDatabase, openDatabase } from './database.ts';
import {
  createGenerationJobs,
  type GenerationJobRecord,
  type GenerationJobs,
} from './generation-jobs.ts';

let library: string;
let database: AppDatabase;
let jobs: GenerationJobs;

beforeEach(() => {
  library = temporaryFolder('generation-jobs');
  database = openDatabase(library);
  jobs = createGenerationJobs(database);
});
afterEach(() => {
  database.getDb().close();
});

const node = { workflowId: 'w', nodeId: 'n' };
/**
 * Fractions work too: ago(10 / 60) is 10 seconds ago.
 */
const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
const ids = (found: { jobId: string }[]) => found.map(({ jobId }) => jobId);

test('attempts are counted for each node of each workflow', () => {
  const attempts = [node, node, { ...node, nodeId: 'm' }, { ...node, workflowId: 'v' }, node].map(
    (record) => jobs.createGenerationJob(record).attempt,
  );
  expect(attempts).toEqual([1, 2, 1, 1, 3]);
  // An explicit attempt is stored as given instead of being counted, and this node already has an
  // attempt 2.
  expect(() => jobs.createGenerationJob({ ...node, attempt: 2 })).toThrow('UNIQUE');
  expect(() => jobs.createGenerationJob({ workflowId: 'w', nodeId: ' ' })).toThrow(
    'Generation jobs require workflowId and nodeId',
  );
});

test('a save replaces what it carries, also with nothing, and keeps the rest', () => {
  const created = jobs.createGenerationJob({
    ...node,
    jobId: 'j',
    type: 'image',
    providerLabel: 'Provider',
    modelId: 'model',
    errorMessage: 'failed',
    detail: 'kept',
    startedAt: ago(1),
    resultUrls: ['/library/images/a.png'],
    metadata: { deliveries: 1 },
    createdAt: ago(2),
    updatedAt: ago(2),
  });
  expect(created).toMatchObject({ provider: 'Provider', model: 'model', status: 'queued' });

  // The attempt and createdAt given here must have no effect: update keeps the stored attempt, and
  // the upsert leaves created_at alone. An undefined startedAt or metadata falls back to the
  // stored value, while the empty errorMessage clears its column.
  const saved = jobs.saveGenerationJob({
    jobId: 'j',
    attempt: 7,
    createdAt: ago(0),
    status: 'succeeded',
    errorMessage: '',
    startedAt: undefined,
    metadata: undefined,
  });
  // The error message is taken out of the expected job because the save has cleared it; toEqual
  // would fail if it were still there.
  const { errorMessage, updatedAt, ...kept } = created;
  expect(errorMessage).toBe('failed');
  expect(saved).toEqual({ ...kept, status: 'succeeded', updatedAt: saved.updatedAt });
  expect(Date.parse(saved.updatedAt)).toBeGreaterThan(Date.parse(updatedAt));
  // The spaces show that ids are trimmed before the lookup.
  expect(jobs.getGenerationJob(' j ')).toEqual(saved);
});

test('an unknown job is created by its first save', () => {
  jobs.createGenerationJob(node);
  // The new job belongs to the same node as the first one, so it is counted as attempt 2.
  expect(jobs.saveGenerationJob({ ...node, jobId: 'j' })).toMatchObject({ jobId: 'j', attempt: 2 });
});

const request: GenerationJobRecord = { ...node, jobId: 'j', type: 'image', model: 'Model-A' };

// The timestamps are computed when this table is built, so each job is slightly older by the time
// its case runs. The 10 s case has 5 s to spare before the limit of 15 s, and the 15 s case has
// reached it already.
test.each<{
  title: string;
  stored?: GenerationJobRecord;
  claim?: GenerationJobRecord;
  outcome: object;
}>([
  { title: 'a new job', outcome: { claimed: true } },
  {
    title: 'a job reserved 10 s ago',
    stored: { updatedAt: ago(10 / 60) },
    outcome: { claimed: false },
  },
  {
    title: 'a job reserved 15 s ago',
    stored: { updatedAt: ago(15 / 60) },
    outcome: { claimed: true },
  },
  {
    title: 'a submitted job',
    stored: { updatedAt: ago(600), status: 'running', providerTaskId: 't' },
    outcome: { claimed: false },
  },
  {
    title: 'a finished job',
    stored: { updatedAt: ago(600), status: 'succeeded' },
    outcome: { claimed: false },
  },
  {
    title: 'the same model in capitals',
    stored: {},
    claim: { model: 'MODEL-A' },
    outcome: { claimed: false },
  },
  {
    title: 'another model',
    stored: {},
    claim: { model: 'b' },
    outcome: { claimed: false, conflict: true },
  },
  {
    title: 'another type',
    stored: {},
    claim: { type: 'video' },
    outcome: { claimed: false, conflict: true },
  },
  {
    title: 'another node',
    stored: {},
    claim: { nodeId: 'm' },
    outcome: { claimed: false, conflict: true },
  },
])('claiming $title', ({ stored, claim, outcome }) => {
  // Without a stored record nothing is saved, and the claim meets an unknown job id.
  const before = stored && jobs.saveGenerationJob({ ...request, ...stored });
  const asked = Date.now();
  // The label differs from the stored job, so that a refused claim that wrote anything would show
  // up in the comparison with `before`.
  const { job, ...result } = jobs.claimGenerationJob({ ...request, ...claim, label: 'claimed' });
  expect(result).toEqual(outcome);
  // Taking over an abandoned reservation keeps its attempt instead of counting a new one.
  expect(job.attempt).toBe(1);
  expect(jobs.getGenerationJob('j')).toEqual(job);
  if (!result.claimed) expect(job).toEqual(before);
  else expect(Date.parse(job.updatedAt)).toBeGreaterThanOrEqual(asked);
});

test('finds and lists jobs', () => {
  // The order of the calls sets the attempts 1, 2 and 3 in workflow w, while `minutes` sets a
  // different order by update time. This tells the two ways of sorting apart.
  const add = (jobId: string, minutes: number, record: GenerationJobRecord = {}) =>
    jobs.createGenerationJob({ ...node, jobId, updatedAt: ago(minutes), ...record });
  add('first', 1);
  add('second', 5, { status: 'running', providerTaskId: 't2' });
  add('third', 3, { providerTaskId: 't3' });
  add('elsewhere', 0, { workflowId: 'v', status: 'failed', providerTaskId: 't4' });

  // Within a workflow the highest attempt wins, although `first` was updated later. Without a
  // workflow the latest update wins, whichever workflow it is in.
  expect(jobs.findLatestGenerationJob('n', { workflowId: 'w' })?.jobId).toBe('third');
  expect(jobs.findLatestGenerationJob('n')?.jobId).toBe('elsewhere');
  expect(jobs.findLatestGenerationJob('')).toBeUndefined();
  expect(ids(jobs.listGenerationJobs({ workflowId: 'w' }))).toEqual(['first', 'third', 'second']);
  expect(ids(jobs.listGenerationJobsForNode('w', 'n'))).toEqual(['third', 'second', 'first']);
  // `first` has no provider task and `elsewhere` has failed. The other two come with the longest
  // untouched one first.
  expect(ids(jobs.listRecoverableGenerationJobs())).toEqual(['second', 'third']);
});

test('looking for unfinished jobs doesn’t read those that have ended', () => {
  // The spy must be in place before the statements are prepared, so a new repository is made after
  // it to capture their SQL.
  const prepare = vi.spyOn(DatabaseSync.prototype, 'prepare');
  createGenerationJobs(database).listUnfinishedGenerationJobs();
  const queries = prepare.mock.calls
    .map(([sql]) => sql)
    .filter((sql) => /WHERE status IN/.test(sql));
  prepare.mockRestore();
  // These are the statements recoverable, unfinished and awaitingLate; a new one that filters by
  // status first must raise this number.
  expect(queries).toHaveLength(3);
  for (const query of queries) {
    // The placeholders can stay unbound, since EXPLAIN QUERY PLAN describes the query without
    // running it.
    const plan = database.getDb().prepare(`EXPLAIN QUERY PLAN ${query}`).all();
    expect(JSON.stringify(plan)).toMatch(/idx_generation_jobs_(?:unfinished|created_at)/);
  }
});

test('limits of a list', () => {
  // One job more than the largest limit, so that the cap of 1000 shows.
  for (let count = 0; count < 1001; count++) jobs.createGenerationJob(node);
  // A missing, zero or non-numeric limit becomes 200, -3 is raised to 1, 2.5 is cut to 2 and 5000
  // is lowered to 1000.
  const lengths = [undefined, 0, 'abc', -3, 2.5, 5000].map(
    (limit) => jobs.listGenerationJobs({ workflowId: 'w', limit }).length,
  );
  expect(lengths).toEqual([200, 200, 200, 1, 2, 1000]);
});

test('a damaged row still reads', () => {
  jobs.createGenerationJob({ ...request, resultUrls: ['a'], metadata: { deliveries: 1 } });
  // The first value isn't valid JSON; the second is valid but not an object. Both must read as
  // empty.
  database.getDb().exec("UPDATE generation_jobs SET result_urls_json = '[', metadata_json = '3'");
  expect(jobs.getGenerationJob('j')).toMatchObject({ resultUrls: [], metadata: {} });
});

test('the health report names the jobs that look stuck', () => {
  const add = (jobId: string, record: GenerationJobRecord) =>
    jobs.createGenerationJob({ ...node, jobId, ...record });
  add('fresh', { startedAt: ago(9) });
  // The recent update shows that the age counts from the start of the job, not from its last
  // change.
  add('orphaned', { startedAt: ago(11), updatedAt: ago(1) });
  add('stale', {
    status: 'running',
    startedAt: ago(25 * 60),
    providerTaskId: 't',
    providerId: 'p',
  });
  // Without startedAt the age counts from createdAt, which is now, so this job is reported only
  // for its provider state. The capitals show that case is ignored.
  add('unattached', { status: 'running', providerTaskId: 'u', providerState: 'SUCCEEDED' });
  // It isn't among the four unfinished jobs, yet it shares its provider task with `stale`, since
  // duplicates are counted over jobs of any status.
  add('finished', { status: 'succeeded', providerTaskId: 't', providerId: 'p' });

  const report = jobs.getGenerationJobHealthReport();
  expect(report).toMatchObject({
    thresholds: { orphanThresholdMs: 600_000, staleRecoveryThresholdMs: 86_400_000 },
    counts: {
      unfinished: 4,
      orphaned: 1,
      duplicateProviderTaskIds: 1,
      staleRecoveries: 1,
      providerSuccessfulButNotAttached: 1,
    },
    orphanedJobs: [{ jobId: 'orphaned', workflowId: 'w', nodeId: 'n', status: 'queued' }],
    duplicateProviderTaskIds: [{ providerId: 'p', providerTaskId: 't', jobCount: 2 }],
    staleRecoveries: [{ jobId: 'stale' }],
    providerSuccessfulButNotAttached: [{ jobId: 'unattached' }],
  });
  // Rounding absorbs the time that passes between adding the job and making the report.
  expect(Math.round(report.orphanedJobs[0]!.ageMs / 60_000)).toBe(11);
  expect(Math.round(report.orphanedJobs[0]!.idleMs / 60_000)).toBe(1);
});

test('statements are made again when the database was opened anew', () => {
  // This first call uses statements of the old connection, so that the read after the recovery
  // fails if they are kept.
  jobs.createGenerationJob(request);
  database.recoverDbConnection();
  expect(jobs.getGenerationJob('j')?.nodeId).toBe('n');
});
