import type { StoreApi } from 'zustand';
import type { QueueLedgerSnapshot } from '../../shared/agent/queue-ledger.ts';
import { isLive, type QueueJob, type QueueRun, type QueueState } from '../queue/queue-job.ts';

const PAUSE_MS = 300;
const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 60_000;
/** The most jobs in one message, since a thousand at once would block the window. */
const MOST_JOBS_AT_ONCE = 100;

type JobOutcome = Pick<QueueLedgerSnapshot['jobs'][number], 'resultUrls' | 'errorMessage'>;
type Send = (workflowId: string, snapshot: QueueLedgerSnapshot) => Promise<unknown>;

/**
 * Sends the state of the queue to the backend, where agents wait for results. Of a long queue, only the
 * changes are sent.
 */
export function syncQueueLedger(
  queue: Pick<StoreApi<QueueState>, 'getState' | 'subscribe'>,
  send: Send,
  outcomeOf: (job: QueueJob) => JobOutcome = () => ({}),
) {
  let told = { workflowId: '', jobs: new Set<QueueJob>(), runs: new Set<QueueRun>() };
  /** Jobs that were removed from the queue, such as those of deleted nodes. */
  let lost: readonly QueueJob[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let telling: Promise<void> = Promise.resolve();
  let retryMs = FIRST_RETRY_MS;

  function tellIn(ms: number) {
    clearTimeout(timer);
    timer = setTimeout(() => {
      timer = undefined;
      telling = telling.then(tell);
    }, ms);
  }

  /**
   * Remembers removed jobs that the backend hasn't heard the end of, since an agent may wait for them.
   */
  function noteLost({ workflowId, jobs }: QueueState, before: QueueState) {
    const ids = new Set(jobs.map(({ jobId }) => jobId));
    const isGone = ({ jobId }: QueueJob) => !ids.has(jobId);
    const isSame = workflowId === before.workflowId;
    const left = isSame ? before.jobs.filter(isGone) : [];
    lost = [
      ...(isSame ? lost.filter(isGone) : []),
      ...left
        .filter((job) => isLive(job) || !told.jobs.has(job))
        .map((job) => (isLive(job) ? { ...job, status: 'cancelled' as const } : job)),
    ];
  }

  /**
   * What isn't finished in a project that was left goes on when it is opened again. Until then it is held, since
   * nobody would tell its end. The backend itself knows how the orders with people's own keys go on.
   */
  async function tellOfLeftProject({ workflowId, jobs }: QueueState) {
    const unfinished = jobs.filter(isLive);
    if (!workflowId || unfinished.length === 0) return;
    const now = new Date().toISOString();
    await send(workflowId, {
      source: 'client_queue_runtime',
      runs: [],
      jobs: unfinished.map((job) => pick({ ...job, status: 'queued', held: true }, now)),
    }).catch((error) => console.warn('[Queue Debug] failed to sync a left queue:', error));
  }

  async function tell() {
    const { workflowId, jobs, runs } = queue.getState();
    const isRecovery = workflowId !== told.workflowId;
    if (!workflowId || (isRecovery && jobs.length + lost.length === 0)) return;
    const before = isRecovery ? { jobs: new Set<QueueJob>(), runs: new Set() } : told;
    const gone = lost;
    const changed = {
      jobs: [...jobs.filter((job) => !before.jobs.has(job)), ...gone],
      runs: runs.filter((run) => !before.runs.has(run)),
    };
    if (changed.jobs.length + changed.runs.length === 0) return;
    told = { workflowId, jobs: new Set(jobs), runs: new Set(runs) };
    const mine = told;
    const now = new Date().toISOString();
    try {
      const { length } = changed.jobs;
      for (let start = 0; start === 0 || start < length; start += MOST_JOBS_AT_ONCE) {
        const isFirst = start === 0;
        await send(workflowId, {
          source: isRecovery ? 'client_queue_recovery' : 'client_queue_runtime',
          ...(isRecovery && isFirst && { phase: 'queue_recovered' }),
          runs: isFirst ? changed.runs.map((run) => ({ ...run, updatedAt: now })) : [],
          jobs: changed.jobs.slice(start, start + MOST_JOBS_AT_ONCE).map((job) => ({
            ...pick(job, now),
            ...(!isLive(job) && outcomeOf(job)),
          })),
        });
      }
      lost = lost.filter((job) => !gone.includes(job));
      retryMs = FIRST_RETRY_MS;
    } catch (error) {
      console.warn('[Queue Debug] failed to sync durable queue ledger:', error);
      // After an error everything is sent again, even without new changes, since an agent may wait for
      // the end of the queue.
      if (told === mine) told = { workflowId, jobs: new Set(), runs: new Set() };
      if (!timer) tellIn(retryMs);
      retryMs = Math.min(2 * retryMs, LONGEST_RETRY_MS);
    }
  }

  return queue.subscribe((state, before) => {
    if (state.workflowId !== before.workflowId) {
      telling = telling.then(() => tellOfLeftProject(before));
    }
    if (state.jobs !== before.jobs) noteLost(state, before);
    tellIn(PAUSE_MS);
  });
}

const pick = (job: QueueJob, now: string): QueueLedgerSnapshot['jobs'][number] => {
  const { jobId, runId, nodeId, status, jobType, expectedGenerationCount, dependencies } = job;
  const { failurePolicy, inputSignature, held, order, updatedAt = now, record } = job;
  return {
    jobId,
    runId,
    nodeId,
    status,
    jobType,
    expectedGenerationCount,
    dependencies,
    failurePolicy,
    inputSignature,
    held,
    order,
    updatedAt,
    // A blocked node has no error of its own, so the queue's reason is sent.
    ...(status === 'blocked' && { errorMessage: record?.reason }),
  };
};
