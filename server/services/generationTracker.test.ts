/*
 * Checks what the tracker remembers of each node's latest run, what it writes to the database of
 * jobs, and what it reports to the analytics service. Each test gets a new database in a temporary
 * folder and makes its own tracker on it. Time is faked, so that a test can let a state expire
 * without waiting; only the test that talks to a local server goes back to real time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startLocalService } from '../../shared/testing/local-service.ts';
import { type AppDatabase, openDatabase } from '../db/database.ts';
import { createGenerationJobs, type GenerationJobs } from '../db/generation-jobs.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { createGenerationTracker, FINAL_STATUS_TTL_MS } from './generationTracker.ts';

let library: string;
let database: AppDatabase;
let jobs: GenerationJobs;

beforeEach(() => {
  vi.useFakeTimers();
  library = temporaryFolder('tracker');
  database = openDatabase(library);
  jobs = createGenerationJobs(database);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  database.getDb().close();
});

/**
 * Names the run that a report belongs to. All tests use one node, so the job id is what tells its
 * runs apart.
 */
const run = (generationJobId: string) => ({ workflowId: 'w', generationJobId });

test('late reports of an older attempt change its own job only', () => {
  const saved: string[] = [];
  // Keeps a line for each saved job, so that the number and order of the writes can be checked at
  // the end.
  const onJobSaved = vi.fn(({ jobId, status }) => saved.push(`${jobId} ${status}`));
  const tracker = createGenerationTracker({ jobs, onJobSaved });
  tracker.startGeneration('n', run('old'));
  tracker.startGeneration('n', run('new'));
  tracker.updateGeneration('n', { ...run('old'), phase: 'running', providerTaskId: 'task' });
  tracker.completeGeneration('n', { ...run('old'), resultUrls: ['/library/images/a.png'] });
  // The node still shows the second run, although the first one finished after it had started.
  expect(tracker.getGeneration('n', 'w')).toMatchObject({
    generationJobId: 'new',
    attempt: 2,
    status: 'pending',
  });
  expect(jobs.getGenerationJob('old')).toMatchObject({
    status: 'succeeded',
    attempt: 1,
    providerTaskId: 'task',
  });
  // The second run has one line only: the late reports didn't write to its job. A job is 'queued'
  // in the database while the node's state says 'pending'.
  expect(saved).toEqual(['old queued', 'new queued', 'old running', 'old succeeded']);
});

test('a run that starts over under its id has nothing of the earlier one', () => {
  const tracker = createGenerationTracker({ jobs });
  const providerGeneration = { providerId: 'fal', modelId: 'm', generatedAt: '' };
  tracker.startGeneration('n', run('a'));
  tracker.updateGeneration('n', {
    ...run('a'),
    providerTaskId: 'old',
    providerState: 'failed',
    providerGeneration,
  });
  tracker.failGeneration('n', { ...run('a'), errorMessage: 'refused' });
  // The same id again, after a failure that left a task, a state, an error and an end time in the
  // job.
  tracker.startGeneration('n', run('a'));
  const { providerTaskId, providerState, errorMessage, completedAt, ...job } =
    jobs.getGenerationJob('a')!;
  // `Array(4)` has four empty places, which `toEqual` treats as undefined, so all four fields must
  // be gone.
  expect([providerTaskId, providerState, errorMessage, completedAt]).toEqual(Array(4));
  // Starting over under the same id isn't counted as a second attempt.
  expect(job).toMatchObject({ status: 'queued', attempt: 1, providerGeneration: {} });
});

test('a state is forgotten after its time, and comes back with the next report', () => {
  const tracker = createGenerationTracker({ jobs });
  tracker.startGeneration('n', run('a'));
  // Even a run that hasn't ended is forgotten when no report comes for this long.
  vi.advanceTimersByTime(2 * FINAL_STATUS_TTL_MS);
  expect(tracker.getGeneration('n')).toBeUndefined();
  // The state is built again from this report alone, so it has the prompt that the start didn't
  // mention.
  tracker.updateGeneration('n', { ...run('a'), phase: 'running', prompt: 'a fox' });
  expect(tracker.getGeneration('n')).toMatchObject({ status: 'pending', prompt: 'a fox' });
  tracker.completeGeneration('n', run('a'));
  vi.advanceTimersByTime(FINAL_STATUS_TTL_MS);
  expect(tracker.getGeneration('n')).toBeUndefined();
});

test('a generation goes on when its job cannot be written', () => {
  const complain = vi.spyOn(console, 'error').mockReturnValue();
  const tracker = createGenerationTracker({ jobs });
  // Without its table, every write of a job fails from here on.
  database.getDb().exec('DROP TABLE generation_jobs');
  tracker.startGeneration('n', run('a'));
  // The tracker answers from memory, so the caller sees a success; the failed write only shows on
  // the console.
  expect(tracker.completeGeneration('n', run('a'))).toMatchObject({ status: 'success' });
  expect(complain).toHaveBeenCalled();
});

test('the analytics service hears of each run, but not of prompts and keys', async () => {
  // The local server and the polling need real time and would hang on faked timers.
  vi.useRealTimers();
  // `await using` stops the server when the test ends, even if a check fails.
  await using analytics = await startLocalService(() => ({ body: '' }));
  vi.stubEnv('POSTHOG_API_URL', analytics.url);
  vi.stubEnv('POSTHOG_API_KEY', 'token');
  const tracker = createGenerationTracker({ jobs });
  const about = { type: 'video', model: 'm', providerId: 'fal', prompt: 'a fox' } as const;
  tracker.startGeneration('n', { ...run('a'), ...about });
  const entry = tracker.failGeneration('n', {
    ...run('a'),
    errorMessage: 'No such key: sk-12345678',
    code: 'REFUSED',
    statusCode: 402,
  });
  // The same run is also completed after its failure, just to get the third kind of event.
  tracker.completeGeneration('n', run('a'));
  await expect.poll(() => analytics.requests).toHaveLength(3);

  const sent = analytics.requests.map(({ body }) => JSON.parse(body).batch[0]);
  // Looked up by the event's name, because the requests may arrive in another order than they were
  // sent.
  const told = Object.fromEntries(sent.map(({ event, properties }) => [event, properties]));
  const common = { kind: 'video', node_type: 'video', model: 'm', provider: 'fal', managed: false };
  expect(told['product.generation_started']).toMatchObject(common);
  expect(told['product.generation_started']).not.toHaveProperty('latency_ms');
  expect(told['product.generation_succeeded'].latency_ms).toBeGreaterThanOrEqual(0);
  expect(told['product.generation_failed']).toMatchObject({
    ...common,
    error_class: 'user',
    error_code: 'REFUSED',
    http_status: 402,
    error_message: 'No such key: [redacted]',
  });
  // Searches everything that was sent, not just the fields checked above, for the prompt and the
  // digits of the key.
  expect(JSON.stringify(sent)).not.toMatch(/fox|12345678/);
  // The status code is told to the analytics service but doesn't become part of the state that the
  // tracker returns.
  expect(entry).not.toHaveProperty('statusCode');
});
