/*
 * Checks how the status of a queue run is derived and how a wait for it ends. The window's side is
 * written as real snapshots to workflow states in a temporary folder, and the database's side is a
 * list of made-up attempts. A table covers the combinations of both; the other tests cover pages,
 * the ways a wait can end and a failure that was already told.
 */
import { expect, test } from 'vitest';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createAgentEventBus } from '../event-bus.ts';
import { createQueueRunStatus } from './queue-run-status.ts';
import { createWorkflowAgentStates } from './workflow-agent-state.ts';

interface GivenJob {
  nodeId: string;
  status: string;
  expectedGenerationCount?: number;
  held?: boolean;
  resultUrls?: string[];
  errorMessage?: string;
}

/** The queue run "q" on the canvas "boat", as the window and the database report it. */
function queueOf(queued: GivenJob[], attempts: Partial<GenerationJob>[] = []) {
  // The states and the status share this bus. That is how a snapshot written by "tell" can wake a
  // wait.
  const bus = createAgentEventBus();
  const states = createWorkflowAgentStates({ folder: temporaryFolder('queue-runs'), bus });
  const tell = (jobs: GivenJob[]) =>
    states.recordQueueSnapshot('boat', {
      runs: [{ runId: 'q' }],
      jobs: jobs.map((job) => ({ jobId: `q:${job.nodeId}`, runId: 'q', ...job })),
    });
  // An empty snapshot would record nothing, so the run stays unknown to the ledger.
  if (queued.length) tell(queued);
  // The attempt's fields come last, so a case can name another run, as the one with the run "old"
  // does.
  const rows = attempts.map((attempt) => ({ runId: 'q', resultUrls: [], ...attempt }));
  const jobs = {
    // Reads the node from the second part of the id: "q:a:variation:1" belongs to "a". It doesn't
    // filter by run, so the code under test has to leave out attempts of other runs.
    listGenerationJobsForNode: (_workflowId: string, nodeId: string) =>
      rows.filter(({ jobId = '' }) => jobId.split(':')[1] === nodeId) as GenerationJob[],
  };
  return { tell, states, ...createQueueRunStatus({ states, jobs, bus }) };
}

/**
 * Colons become hyphens in the file name: "q:a" gives "/library/images/q-a.png", a path that is
 * accepted as a result.
 */
const made = (jobId: string, fields: Partial<GenerationJob> = {}): Partial<GenerationJob> => ({
  jobId,
  status: 'succeeded',
  resultUrl: `/library/images/${jobId.replaceAll(':', '-')}.png`,
  ...fields,
});
/**
 * Two successful variations. With four expected, the same pair means "running" while the window
 * works and "failed" once it has ended.
 */
const halfOfFour = [made('q:a:variation:1'), made('q:a:variation:2')];

// A case without "results" expects none. In the last one, 23 addresses and the single one come in:
// the repeated picture, the data address, the foreign host and the path with a query drop out.
// That leaves 20, of which 16 are listed.
test.each<{
  name: string;
  queued: GivenJob[];
  attempts?: Partial<GenerationJob>[];
  status: string;
  job?: object;
  results?: number;
}>([
  { name: 'nobody knows the run', queued: [], status: 'pending' },
  {
    name: 'the window still makes the other variations',
    queued: [{ nodeId: 'a', status: 'running', expectedGenerationCount: 4 }],
    attempts: halfOfFour,
    status: 'running',
    job: { incompleteAttempts: true },
  },
  {
    name: 'the window made no more of them',
    queued: [{ nodeId: 'a', status: 'done', expectedGenerationCount: 4 }],
    attempts: halfOfFour,
    status: 'failed',
    job: { error: 'One or more expected generation attempts did not complete.' },
    results: 2,
  },
  {
    name: 'the provider refused the rest',
    queued: [{ nodeId: 'a', status: 'failed', expectedGenerationCount: 4 }],
    attempts: [
      ...halfOfFour,
      ...[3, 4].map((n) => ({
        jobId: `q:a:variation:${n}`,
        status: 'failed' as const,
        errorMessage: 'Too dark',
      })),
    ],
    status: 'failed',
    job: { error: 'Some were made. The others: Too dark' },
    results: 2,
  },
  {
    name: 'only the window knows of it',
    queued: [{ nodeId: 'a', status: 'done', resultUrls: ['/library/videos/rain.mp4'] }],
    status: 'succeeded',
    results: 1,
  },
  {
    name: 'only the window knows why it failed',
    queued: [{ nodeId: 'a', status: 'failed', errorMessage: 'The word "dark" was refused' }],
    status: 'failed',
    job: { error: 'The word "dark" was refused' },
  },
  {
    name: 'a result comes after all that was cancelled',
    queued: [{ nodeId: 'a', status: 'cancelled' }],
    attempts: [made('q:a')],
    status: 'cancelled',
  },
  {
    name: 'an earlier run made something',
    queued: [{ nodeId: 'a', status: 'running' }],
    attempts: [made('old:a', { runId: 'old' })],
    status: 'running',
  },
  {
    name: 'the provider refused',
    queued: [{ nodeId: 'a', status: 'running' }],
    attempts: [{ jobId: 'q:a', status: 'failed', errorMessage: 'The prompt is too long.' }],
    status: 'failed',
    job: { error: 'The prompt is too long. Shorten the prompt, then retry.' },
  },
  {
    name: 'all wait for the person',
    queued: [{ nodeId: 'a', status: 'queued', held: true }],
    status: 'held',
    job: { held: true },
  },
  {
    name: 'there are more results than anybody wants to read, and some from elsewhere',
    queued: [{ nodeId: 'a', status: 'done' }],
    attempts: [
      made('q:a', {
        resultUrls: [
          ...Array.from({ length: 20 }, (_, index) => `/library/images/${index}.png`),
          'data:image/png;base64,AA',
          'https://example.com/a.png',
          '/library/images/a.png?x=1',
        ],
        resultUrl: '/library/images/0.png',
      }),
    ],
    status: 'succeeded',
    job: { resultCount: 20, resultsTruncated: true },
    results: 16,
  },
])('$name: $status', ({ queued, attempts, status, job, results = 0 }) => {
  const found = queueOf(queued, attempts).getQueueRunStatus('boat', 'q');
  expect(found.status).toBe(status);
  // So "pending", "held" and "running" must not be reported as the end of a run.
  expect(found.terminal).toBe(['succeeded', 'failed', 'cancelled'].includes(status));
  // Matching against a list of one also checks that the run has exactly one job.
  if (job) expect(found.jobs).toMatchObject([job]);
  expect(found.jobs[0]?.resultUrls?.length ?? 0).toBe(results);
});

test('pages share a revision, and what was skipped ends a run that has nothing else', () => {
  // None of these nodes has been queued: they are known only because the caller expects them. With
  // 50 jobs to a page by default, the first page points to offset 50, and offset 100 leaves the
  // last 20.
  const nodes = Array.from({ length: 120 }, (_, index) => `n${index}`);
  const { getQueueRunStatus, states } = queueOf([]);
  const page = (offset: number) =>
    getQueueRunStatus('boat', 'q', { offset, expectedNodeIds: nodes });
  expect(page(0)).toMatchObject({ status: 'queued', totalJobs: 120, nextOffset: 50 });
  expect(page(100).jobs).toHaveLength(20);
  // The revision describes the whole run, not the page, so a caller can tell that nothing changed
  // between two pages.
  expect(page(100)).toMatchObject({ truncated: false, revision: page(0).revision });
  expect(page(100)).not.toHaveProperty('nextOffset');

  // This receipt queues nothing, and the next call expects no nodes, so the skipped node is all
  // there is to the run.
  states.recordQueueLedgerEntry('boat', { runId: 'q', skippedNodeIds: ['a'] });
  expect(getQueueRunStatus('boat', 'q')).toMatchObject({ status: 'skipped', terminal: true });

  expect(() => page(-1)).toThrow('Use a nonnegative offset and a limit between 1 and 100.');
  // An id that looks like a path is refused before anything is looked up.
  expect(() => getQueueRunStatus('boat', '../q')).toThrow(
    'A valid workflowId and queueRunId are required.',
  );
});

test('a wait ends when something changes, when its caller gives up, or in time', async () => {
  const { waitForQueueRun, tell } = queueOf([{ nodeId: 'a', status: 'queued' }]);
  // With no time to wait, this returns the present state at once. Its revision is the starting
  // point for the waits below.
  const seen = await waitForQueueRun('boat', 'q', { timeoutMs: 0 });
  expect(seen.waitReason).toBe('timeout');
  const wait = (options = {}) =>
    waitForQueueRun('boat', 'q', { afterRevision: seen.revision, ...options });

  // Not awaited yet, because the change has to happen while the wait is open.
  const change = wait();
  tell([{ nodeId: 'a', status: 'running' }]);
  expect(await change).toMatchObject({ waitReason: 'changed', status: 'running' });

  const stop = new AbortController();
  // The first wait is given up while it is open; the next one gets a signal that was aborted
  // before it began. Both must reject with the caller's own reason.
  const stopped = waitForQueueRun('boat', 'q', { signal: stop.signal });
  stop.abort(new Error('Enough'));
  await expect(stopped).rejects.toThrow('Enough');
  await expect(wait({ signal: stop.signal })).rejects.toThrow('Enough');
  // One millisecond above the limit is refused, not shortened to it.
  await expect(wait({ timeoutMs: 25_001 })).rejects.toThrow(
    'timeoutMs must be between 0 and 25000.',
  );

  // The node is running by now, so this wait stays open until the failure ends the run.
  const end = waitForQueueRun('boat', 'q');
  tell([{ nodeId: 'a', status: 'failed' }]);
  expect(await end).toMatchObject({ waitReason: 'terminal', actionRequired: true });
});

test('a failure is told once, and the next wait is for the others', async () => {
  const failed = { nodeId: 'a', status: 'failed' } as const;
  // One node has failed while the other still runs, so the run isn't over but somebody may have to
  // act. The wait returns without any further change.
  const { waitForQueueRun, tell } = queueOf([failed, { nodeId: 'b', status: 'running' }]);
  const { waitReason, revision } = await waitForQueueRun('boat', 'q');
  expect(waitReason).toBe('action_required');
  // Passing the revision says that the failure is known, so it doesn't end the wait again. It is
  // still reported as needing action.
  const next = waitForQueueRun('boat', 'q', { afterRevision: revision, timeoutMs: 0 });
  expect(await next).toMatchObject({ waitReason: 'timeout', actionRequired: true });

  const end = waitForQueueRun('boat', 'q', { afterRevision: revision });
  // The snapshot repeats the known failure, and the other node's success leaves nothing open. The
  // wait therefore ends as terminal, not as another call for action.
  tell([failed, { nodeId: 'b', status: 'succeeded' }]);
  expect(await end).toMatchObject({ waitReason: 'terminal' });
});
