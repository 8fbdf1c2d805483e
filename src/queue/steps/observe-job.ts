import type { QueueJob } from '../queue-job.ts';
import { addOutcome, describeRun, hasNewFrame } from '../run-record.ts';
import { cancelJobsOf } from './cancel-jobs.ts';
import { failJobsOf } from './fail-jobs.ts';
import { changeJob, type QueueChange, type QueueView } from './queue-change.ts';

/** Updates an unfinished job from the status of its node. */
export function observeJob(job: QueueJob, queue: QueueView): QueueChange[] {
  const node = queue.nodes.get(job.nodeId);
  if (!node) return failJobsOf(job.nodeId, {}, queue);
  if (job.status !== 'running') return [];
  switch (node.status) {
    case 'error':
      return failJobsOf(node.id, {}, queue);
    case 'success': {
      const record = job.record ?? describeRun(node, queue.nodes);
      return [changeJob(job, { status: 'done', record: addOutcome(record, node) })];
    }
    case 'idle':
      return cancelJobsOf(new Set([node.id]), queue);
    default:
      return [];
  }
}

/**
 * Adds the last frames of clips to their records, which are extracted shortly after the clips
 * arrive.
 */
export const noteLastFrames = ({ jobs, nodes }: QueueView): QueueChange[] =>
  [...jobs.values()].flatMap((job) => {
    const node = nodes.get(job.nodeId);
    if (!node || !job.record || !hasNewFrame(job.record, node)) return [];
    return changeJob(job, { record: { ...job.record, lastFrame: node.lastFrame } });
  });
