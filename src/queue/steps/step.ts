import type { NodePatch } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { isLive, type QueueJob } from '../queue-job.ts';
import { describeRun } from '../run-record.ts';
import type { QueueChange, QueueView } from './queue-change.ts';

/** Collects the changes of a step. Each change sees the result of those before it. */
export function beginStep(known: readonly QueueJob[], nodes: NodeIndex, now: string) {
  const jobs = new Map(known.map((job) => [job.jobId, job]));
  const patches = new Map<string, NodePatch>();
  const waiting = new Map<string, string>();
  /** The reasons why jobs have ended, by job id. */
  const endings = new Map<string, string | undefined>();
  const queue: QueueView = { jobs, nodes, now };

  function patchJob(jobId: string, patch: Partial<QueueJob>) {
    const job = jobs.get(jobId);
    if (!job) return;
    const isNewStatus = patch.status && patch.status !== job.status;
    jobs.set(jobId, { ...job, ...patch, ...(isNewStatus && { updatedAt: now }) });
  }

  function applyChange(change: QueueChange) {
    switch (change.kind) {
      case 'job':
        patchJob(change.jobId, change.patch);
        break;
      case 'end':
        patchJob(change.jobId, change.patch);
        endings.set(change.jobId, change.reason);
        break;
      case 'node':
        patches.set(change.nodeId, change.patch);
        break;
      case 'wait':
        waiting.set(change.nodeId, change.reason);
        break;
    }
  }

  return {
    queue,
    patches,
    waiting,

    apply(changes: readonly QueueChange[]) {
      for (const change of changes) applyChange(change);
    },

    /**
     * The unfinished jobs. Each is read when its turn comes, because an earlier one may have ended
     * it.
     */
    *liveJobs() {
      for (const jobId of [...jobs.keys()]) {
        const job = jobs.get(jobId);
        if (job && isLive(job)) yield job;
      }
    },

    keepOnly(isKept: (job: QueueJob) => boolean) {
      for (const job of [...jobs.values()]) if (!isKept(job)) jobs.delete(job.jobId);
    },

    /** Adds the reason to the record of a job that this step has ended. */
    describeEnding(job: QueueJob): QueueJob {
      if (!endings.has(job.jobId)) return job;
      const node = nodes.get(job.nodeId);
      const record = job.record ?? (node && describeRun(node, nodes));
      return record ? { ...job, record: { ...record, reason: endings.get(job.jobId) } } : job;
    },
  };
}
