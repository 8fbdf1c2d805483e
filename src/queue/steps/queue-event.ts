import type { QueueAddition } from '../plan-request.ts';
import type { QueueJob, QueueRun } from '../queue-job.ts';

/** With its run, which the queue may have forgotten. */
export interface RemovedJob {
  job: QueueJob;
  run: QueueRun;
}

export type QueueEvent =
  | ({ kind: 'add' } & QueueAddition)
  /** Something around the queue has changed: nodes, or a prompt that was being improved. */
  | { kind: 'look' }
  /** Nodes were deleted, and are there again. */
  | { kind: 'return'; jobs: readonly RemovedJob[] }
  | { kind: 'fail'; jobId: string; message: string }
  | { kind: 'cancel'; jobIds: readonly string[] }
  /** The order is known to have been sent. */
  | { kind: 'sent'; jobId: string }
  /** One of several pictures that are made at once is no longer waited for. */
  | { kind: 'cancel-part'; jobId: string }
  /** What was given up has brought something after all. */
  | { kind: 'late'; jobId: string }
  /** The person has seen how the jobs ended that are over. */
  | { kind: 'read' };
