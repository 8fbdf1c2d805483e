import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { restingPatch } from '../node-readiness.ts';
import { isLive } from '../queue-job.ts';
import { findDependents } from './find-dependents.ts';
import { changeJob, changeNode, type QueueChange, type QueueView } from './queue-change.ts';

export function cancelJobs(jobIds: readonly string[], queue: QueueView): QueueChange[] {
  const jobs = jobIds.flatMap((jobId) => queue.jobs.get(jobId) ?? []);
  const blocked = jobs.filter(({ status }) => status === 'blocked');
  return [
    ...cancelJobsOf(new Set(jobs.filter(isLive).map(({ nodeId }) => nodeId)), queue),
    ...blocked.map((job) => changeJob(job, { status: 'cancelled' })),
  ];
}

/** Cancels the unfinished jobs of these nodes, and the jobs that wait for their results. */
export function cancelJobsOf(
  nodeIds: ReadonlySet<string>,
  { jobs, nodes }: QueueView,
): QueueChange[] {
  const all = [...jobs.values()];
  const own = all.filter((job) => nodeIds.has(job.nodeId) && isLive(job));
  return [...own, ...findDependents(nodeIds, all)].flatMap(({ jobId, nodeId }): QueueChange[] => {
    const node = nodes.get(nodeId);
    const patch = { status: 'cancelled', ...(isOrdered(node) && { mayStillCome: true }) } as const;
    const end: QueueChange = { kind: 'end', jobId, patch, reason: undefined };
    // For a node that is already being generated, the runner restores the earlier state.
    return node?.status === 'queued' ? [end, changeNode(nodeId, restingPatch(node))] : [end];
  });
}

/** Notes that one variation of the job was cancelled. The job itself goes on. */
export function cancelPart(jobId: string, { jobs, nodes }: QueueView): QueueChange[] {
  const job = jobs.get(jobId);
  return job && isOrdered(nodes.get(job.nodeId)) ? [changeJob(job, { mayStillCome: true })] : [];
}

/** Whether the order was already sent, so that it may still cost money. */
export const isOrdered = (node: WorkflowNode | undefined) =>
  node?.status === 'loading' && !node.generationCancelable;
