import type { NodePatch } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import type { QueueJob } from '../queue-job.ts';

/** The queue in the middle of a step, as the next change finds it. */
export interface QueueView {
  /** By job id, in queue order. */
  readonly jobs: ReadonlyMap<string, QueueJob>;
  readonly nodes: NodeIndex;
  readonly now: string;
}

/** One thing that a step changes: a job, a node of the canvas, or why a node waits. */
export type QueueChange =
  | { kind: 'job'; jobId: string; patch: Partial<QueueJob> }
  /** The job is over without a result, and its record tells the reason. */
  | { kind: 'end'; jobId: string; patch: Partial<QueueJob>; reason: string | undefined }
  | { kind: 'node'; nodeId: string; patch: NodePatch }
  | { kind: 'wait'; nodeId: string; reason: string };

export const changeJob = ({ jobId }: QueueJob, patch: Partial<QueueJob>): QueueChange => ({
  kind: 'job',
  jobId,
  patch,
});

export const changeNode = (nodeId: string, patch: NodePatch): QueueChange => ({
  kind: 'node',
  nodeId,
  patch,
});
