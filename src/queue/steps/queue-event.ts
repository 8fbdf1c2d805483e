import type { QueueAddition } from '../plan-request.ts';
import type { QueueJob, QueueRun } from '../queue-job.ts';

/** The job of a deleted node, with its run, which the queue may have forgotten. */
export interface RemovedJob {
  job: QueueJob;
  run: QueueRun;
}

export type QueueEvent =
  | ({ kind: 'add' } & QueueAddition)
  /** The canvas has changed, or the improvement of a prompt has started or ended. */
  | { kind: 'refresh' }
  /** Undo has brought back deleted nodes. */
  | { kind: 'return'; jobs: readonly RemovedJob[] }
  | { kind: 'fail'; jobId: string; message: string }
  | { kind: 'cancel'; jobIds: readonly string[] }
  /** The job's order was sent to the provider. */
  | { kind: 'sent'; jobId: string }
  /** One variation of the job was cancelled. */
  | { kind: 'cancel-part'; jobId: string }
  /** A cancelled job has brought a result after all. */
  | { kind: 'late'; jobId: string }
  /** The person has seen the finished jobs. */
  | { kind: 'read' };
