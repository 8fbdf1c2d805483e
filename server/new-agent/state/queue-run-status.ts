/*
 * Builds a progress report for one queue run from the canvas's ledger and the stored generation
 * attempts, and lets a caller wait until that report is worth answering with. Each report is
 * computed afresh, so no progress is cached between calls. Waiting is repeated reading: the same
 * look is taken at once, after each bus message, every second and at the deadline, and the first
 * one with a reason to answer settles the promise. A caller that passes back the revision it
 * received hears of later changes only.
 */
import { hash } from 'node:crypto';
import { Failure } from '../../../shared/failure.ts';
import { belongsToOrder, orderIdOf } from '../../../shared/variation-jobs.ts';
import type { GenerationJobs } from '../../db/generation-jobs.ts';
import type { AgentEventBus } from '../event-bus.ts';
import {
  describeJob,
  findQueueJob,
  type JobStatus,
  type QueueRunJob,
  sorted,
} from './queue-run-job.ts';
import type { WorkflowAgentStates } from './workflow-agent-state.ts';

interface QueueRunState {
  workflowId: string;
  queueRunId: string;
  /**
   * A blocked job makes the whole run 'failed', so 'blocked' is no status of a run.
   */
  status: Exclude<JobStatus, 'blocked'> | 'pending' | 'held' | 'skipped';
  /** Whether all jobs have ended. */
  terminal: boolean;
  /**
   * True as soon as one job is held, failed or blocked, even while others are still running.
   */
  actionRequired: boolean;
  /**
   * A held job is counted under its own status too, and skipped nodes are not part of the total.
   */
  counts: Record<JobStatus | 'total' | 'held' | 'skipped', number>;
  /** One page of the jobs. */
  jobs: QueueRunJob[];
  skippedNodeIds: string[];
  /** Changes whenever any of the fields above changes, on any page. */
  revision: string;
  totalJobs: number;
  offset: number;
  truncated: boolean;
  nextOffset?: number;
}

interface StatusOptions {
  offset?: number;
  limit?: number;
  /** Nodes that count as queued until the window reports them. */
  expectedNodeIds?: readonly string[];
}

interface WaitOptions extends StatusOptions {
  timeoutMs?: number;
  /** The revision that the caller already knows. */
  afterRevision?: string;
  signal?: AbortSignal;
  stopOnActionRequired?: boolean;
}

type WaitReason = 'terminal' | 'action_required' | 'changed' | 'timeout';
export type QueueRunStatus = ReturnType<typeof createQueueRunStatus>;

const LONGEST_WAIT_MS = 25_000;
const LOOK_EVERY_MS = 1000;

/** Reads the progress of queued generations, and waits for changes. */
export function createQueueRunStatus({
  states,
  jobs,
  bus,
}: {
  states: Pick<WorkflowAgentStates, 'getWorkflowAgentState'>;
  jobs: Pick<GenerationJobs, 'listGenerationJobsForNode'>;
  bus: Pick<AgentEventBus, 'subscribeToQueueChanges'>;
}) {
  function getQueueRunStatus(
    workflowId: string,
    queueRunId: string,
    { offset = 0, limit = 50, expectedNodeIds = [] }: StatusOptions = {},
  ): QueueRunState {
    if (!isWhole(offset, 0, Number.MAX_SAFE_INTEGER) || !isWhole(limit, 1, 100)) {
      throw new Failure('Use a nonnegative offset and a limit between 1 and 100.');
    }
    if (!isId(workflowId) || !isId(queueRunId)) {
      throw new Failure('A valid workflowId and queueRunId are required.');
    }
    const { queueLedger } = states.getWorkflowAgentState(workflowId);
    // The run may not be in the ledger yet. The nodes then come from the caller's expected ones
    // and from any jobs that name this run.
    const run = queueLedger.runs.find(({ runId }) => runId === queueRunId);
    const queued = queueLedger.jobs.filter(({ runId }) => runId === queueRunId);
    const nodeIds = sorted([
      ...expectedNodeIds,
      ...(run?.nodeIds ?? []),
      ...queued.map(({ nodeId }) => nodeId),
    ]);
    const skippedNodeIds = sorted(run?.skippedNodeIds ?? []);
    // All nodes are described, not just the requested page, because the counts and the revision
    // cover the whole run.
    const all = nodeIds.map((nodeId) => {
      const job = findQueueJob(queued, queueRunId, nodeId);
      const attempts = jobs
        .listGenerationJobsForNode(workflowId, nodeId)
        .filter(
          ({ runId, jobId }) => runId === queueRunId && belongsToOrder(jobId, orderIdOf(job.jobId)),
        );
      return describeJob(job, attempts);
    });

    const counts = countJobs(all, skippedNodeIds.length);
    // The revision is a hash of this object, so it holds the full job list and leaves out offset
    // and limit: each page of the same state gives the same revision. Without jobs, a run has
    // ended only if it is known and has skipped nodes. An unknown run would otherwise end a wait
    // at once.
    const state = {
      workflowId,
      queueRunId,
      status: overallStatus(counts, Boolean(run)),
      terminal: all.length
        ? counts.queued + counts.running === 0
        : Boolean(run && skippedNodeIds.length),
      actionRequired: counts.held + counts.failed + counts.blocked > 0,
      counts,
      jobs: all,
      skippedNodeIds,
    };
    // With 120 jobs, offset 50 and limit 50, the end is 100 and nextOffset is 100. From there the
    // end is 150, so nothing is truncated and nextOffset is absent.
    const end = offset + limit;
    const truncated = end < all.length;
    return {
      ...state,
      jobs: all.slice(offset, end),
      revision: hash('sha256', JSON.stringify(state)).slice(0, 24),
      totalJobs: all.length,
      offset,
      truncated,
      ...(truncated && { nextOffset: end }),
    };
  }

  async function waitForQueueRun(
    workflowId: string,
    queueRunId: string,
    {
      timeoutMs = LONGEST_WAIT_MS,
      afterRevision,
      signal,
      stopOnActionRequired = true,
      ...options
    }: WaitOptions = {},
  ): Promise<QueueRunState & { waitReason: WaitReason }> {
    if (!isWhole(timeoutMs, 0, LONGEST_WAIT_MS)) {
      throw new Failure(`timeoutMs must be between 0 and ${LONGEST_WAIT_MS}.`);
    }
    // A signal that is already aborted doesn't fire its event again, so the listener below would
    // miss it.
    signal?.throwIfAborted();

    // The order of the reasons matters. A finished run answers even if its revision is known, and
    // a known failure gives no answer until something changes or the time is up. Undefined means
    // to keep waiting.
    const look = (isLate: boolean) => {
      const status = getQueueRunStatus(workflowId, queueRunId, options);
      const isKnown = status.revision === afterRevision;
      const waitReason: WaitReason | undefined =
        (status.terminal && 'terminal') ||
        // A caller that already knows of a failure waits for the other jobs.
        (status.actionRequired && stopOnActionRequired && !isKnown && 'action_required') ||
        (afterRevision !== undefined && !isKnown && 'changed') ||
        (isLate && 'timeout') ||
        undefined;
      return waitReason && { ...status, waitReason };
    };

    const { promise, resolve, reject } = Promise.withResolvers<
      QueueRunState & { waitReason: WaitReason }
    >();
    // Timers and bus messages call this too, where a thrown error wouldn't reach the waiting
    // caller, so it is passed to the promise. Once that is settled, further calls have no effect.
    const check = (isLate = false) => {
      try {
        const answer = look(isLate);
        if (answer) resolve(answer);
      } catch (error) {
        reject(error);
      }
    };
    const cancel = () => reject(signal?.reason);
    // The wrapper keeps arguments of the bus from being taken for isLate.
    const unsubscribe = bus.subscribeToQueueChanges(workflowId, () => check());
    signal?.addEventListener('abort', cancel);
    const deadline = setTimeout(check, timeoutMs, true);
    // Recovered generations change without a message to the canvas's ledger, so the status is also
    // checked regularly.
    const poll = setInterval(check, LOOK_EVERY_MS);
    try {
      // A timeout of 0 makes this first look the late one, so it answers immediately.
      check(timeoutMs === 0);
      // The await is needed: without it, the finally block would remove the timers and listeners
      // before an answer exists.
      return await promise;
    } finally {
      unsubscribe();
      signal?.removeEventListener('abort', cancel);
      clearTimeout(deadline);
      clearInterval(poll);
    }
  }

  return { getQueueRunStatus, waitForQueueRun };
}

function countJobs(jobs: QueueRunJob[], skipped: number): QueueRunState['counts'] {
  const count = (wanted: JobStatus) => jobs.filter(({ status }) => status === wanted).length;
  return {
    total: jobs.length,
    queued: count('queued'),
    running: count('running'),
    succeeded: count('succeeded'),
    failed: count('failed'),
    blocked: count('blocked'),
    cancelled: count('cancelled'),
    held: jobs.filter(({ held }) => held).length,
    skipped,
  };
}

/**
 * Unfinished work comes before failures: one failed and one running job give 'running'. Three
 * queued jobs of which two are held give 'queued', and only when all three are held 'held'.
 */
function overallStatus(counts: QueueRunState['counts'], isKnown: boolean): QueueRunState['status'] {
  if (!isKnown && !counts.total) return 'pending';
  if (counts.running) return 'running';
  if (counts.queued) return counts.held === counts.queued ? 'held' : 'queued';
  if (counts.failed || counts.blocked) return 'failed';
  if (counts.cancelled) return 'cancelled';
  if (counts.total) return 'succeeded';
  return counts.skipped ? 'skipped' : 'pending';
}

const isWhole = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most;

/**
 * Accepts 1 to 200 characters without slashes, backslashes or null characters.
 */
const isId = (value: unknown) => typeof value === 'string' && /^[^\0/\\]{1,200}$/.test(value);
