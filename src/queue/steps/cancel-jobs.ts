import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { settle } from '../node-readiness.ts';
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

/** Ends the live jobs of these nodes, and those that wait for their results. */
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
    // What is being made is taken back by whoever makes it.
    return node?.status === 'queued' ? [end, changeNode(nodeId, settle(node))] : [end];
  });
}

/** One of the pictures that the job makes at once is given up. The job goes on. */
export function cancelPart(jobId: string, { jobs, nodes }: QueueView): QueueChange[] {
  const job = jobs.get(jobId);
  return job && isOrdered(nodes.get(job.nodeId)) ? [changeJob(job, { mayStillCome: true })] : [];
}

/** Whether giving up may come too late. */
const isOrdered = (node: WorkflowNode | undefined) =>
  node?.status === 'loading' && !node.generationCancelable;
