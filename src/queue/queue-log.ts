import { isLive, type QueueJob, type QueueState } from './queue-job.ts';
import type { QueueStep } from './queue-reducer.ts';

export const logQueue = (label: string, detail: Record<string, unknown> = {}) =>
  console.debug(`[Queue Debug] ${JSON.stringify({ label, ...detail })}`);

/** What a step of the queue did, for whoever looks into why a node does not start. */
export function createStepLog() {
  let lastWaiting = '';

  return (before: QueueState, { state, waiting }: Pick<QueueStep, 'state' | 'waiting'>) => {
    const known = new Map(before.jobs.map((job) => [job.jobId, job.status]));
    const started = state.jobs.filter(
      ({ jobId, status }) => status === 'running' && known.get(jobId) !== 'running',
    );
    for (const job of started) logQueue('dispatch:item-promoted-to-running', describe(job));
    if (started.length > 0) {
      logQueue('dispatch:start', { nodeIds: started.map(({ nodeId }) => nodeId) });
    }
    if (before.jobs.some(isLive) && !state.jobs.some(isLive)) logQueue('dispatch:complete');

    const isStuck = waiting.size > 0 && !state.jobs.some(({ status }) => status === 'running');
    const reasons = isStuck ? JSON.stringify([...waiting]) : '';
    if (reasons && reasons !== lastWaiting) {
      logQueue('dispatch:blocked', { waiting: Object.fromEntries(waiting) });
    }
    lastWaiting = reasons;
  };
}

const describe = ({ jobId, nodeId, status }: QueueJob) => ({ jobId, nodeId, status });
