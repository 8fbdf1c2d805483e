/*
 * Writes the progress of the queue to the debug console as single lines of JSON. The step log
 * compares the queue before a step with the state after it, and remembers the last logged reasons
 * for waiting between calls.
 */
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { isLive, type QueueState } from './queue-job.ts';
import type { QueueStep } from './steps/advance-queue.ts';

export const logQueue = (label: string, detail: Record<string, unknown> = {}) =>
  console.debug(`[Queue Debug] ${JSON.stringify({ label, ...detail })}`);

/**
 * Reduces the result URL to a flag, so the URL itself stays out of the log.
 */
export const snapshotNode = (node: WorkflowNode | undefined) =>
  node && {
    id: node.id,
    type: node.type,
    status: node.status,
    parentIds: node.parentIds,
    generationStartTime: node.generationStartTime,
    hasResultUrl: Boolean(node.resultUrl),
    errorMessage: node.errorMessage,
  };

/** Logs which jobs each step starts, and why jobs wait while none is running. */
export function createStepLog(getNode: (id: string) => WorkflowNode | undefined) {
  // Lives as long as the returned function, so create one log and use it for all steps.
  let lastWaiting = '';

  return (before: QueueState, { state, waiting }: Pick<QueueStep, 'state' | 'waiting'>) => {
    // A job unknown before the step has no status here, so one that appears already running counts
    // as started.
    const known = new Map(before.jobs.map((job) => [job.jobId, job.status]));
    const started = state.jobs.filter(
      ({ jobId, status }) => status === 'running' && known.get(jobId) !== 'running',
    );
    for (const { jobId, nodeId } of started) {
      logQueue('dispatch:item-promoted-to-running', { jobId, node: snapshotNode(getNode(nodeId)) });
    }
    if (started.length > 0) {
      logQueue('dispatch:start', { nodeIds: started.map(({ nodeId }) => nodeId) });
    }
    if (before.jobs.some(isLive) && !state.jobs.some(isLive)) logQueue('dispatch:complete');

    // Waiting is normal while something runs, so it is reported only when no job is running.
    const isStuck = waiting.size > 0 && !state.jobs.some(({ status }) => status === 'running');
    const reasons = isStuck ? JSON.stringify([...waiting]) : '';
    if (reasons && reasons !== lastWaiting) {
      logQueue('dispatch:blocked', { waiting: Object.fromEntries(waiting) });
    }
    // Becomes empty once the queue moves on, so the same reasons are logged again if it gets stuck
    // later.
    lastWaiting = reasons;
  };
}
