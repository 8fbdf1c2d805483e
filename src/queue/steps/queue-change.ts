import type { NodePatch } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import type { QueueJob } from '../queue-job.ts';

/** The current state of the queue within a step, including the changes so far. */
export interface QueueView {
  /** By job id, in queue order. */
  readonly jobs: ReadonlyMap<string, QueueJob>;
  readonly nodes: NodeIndex;
  readonly now: string;
}

/** A change within a step: to a job, to a node of the canvas, or to the reason why a node waits. */
export type QueueChange =
  | { kind: 'job'; jobId: string; patch: Partial<QueueJob> }
  /** The job has ended without a result. Its record shows the reason. */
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
