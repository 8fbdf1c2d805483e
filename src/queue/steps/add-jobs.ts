import type { NodePatch } from '../../../shared/workflow-node.ts';
import type { QueueAddition } from '../plan-request.ts';
import type { QueueState } from '../queue-job.ts';
import { readInputs } from '../queue-plan.ts';
import { changeJob, changeNode, type QueueChange, type QueueView } from './queue-change.ts';

/** A queued node no longer shows its earlier failure. */
const WAITING: NodePatch = {
  status: 'queued',
  errorMessage: undefined,
  generationErrorDetails: undefined,
};

/** Adds the jobs of a new request at the end of the queue. */
export const addJobs = (queue: QueueState, { run, jobs }: QueueAddition): QueueState =>
  jobs.length > 0
    ? { ...queue, jobs: [...queue.jobs, ...jobs], runs: [...queue.runs, run] }
    : queue;

export const showAsQueued = ({ jobs }: QueueAddition): QueueChange[] =>
  jobs.map(({ nodeId }) => changeNode(nodeId, WAITING));

/** Lets held jobs start, with the current settings of their nodes. */
export const releaseJobs = (
  { run, releasedJobIds }: QueueAddition,
  { jobs, nodes }: QueueView,
): QueueChange[] =>
  releasedJobIds.flatMap((jobId) => {
    const job = jobs.get(jobId);
    const node = nodes.get(job?.nodeId ?? '');
    if (!node || job?.status !== 'queued') return [];
    return changeJob(job, { held: false, releasedBy: run.runId, ...readInputs(node) });
  });
