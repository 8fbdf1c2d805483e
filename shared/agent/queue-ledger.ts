export type QueueJobStatus = 'queued' | 'running' | 'done' | 'failed' | 'blocked' | 'cancelled';
export type QueueRunStatus = Exclude<QueueJobStatus, 'blocked'>;

/** The state of the window's queue, which it sends to the backend after every change. */
export interface QueueLedgerSnapshot {
  source: 'client_queue_runtime' | 'client_queue_recovery';
  /** Set when the queue was restored after a restart. */
  phase?: 'queue_recovered';
  runs: {
    runId: string;
    origin: string;
    createdAt: string;
    updatedAt?: string;
    status: QueueRunStatus;
  }[];
  jobs: {
    jobId: string;
    runId: string;
    nodeId: string;
    status: QueueJobStatus;
    jobType: 'generation' | 'media_op';
    expectedGenerationCount: 1 | 2 | 4;
    dependencies: readonly string[];
    failurePolicy: 'halt_dependents' | 'continue_independent';
    inputSignature: string;
    held: boolean;
    order: number;
    updatedAt?: string;
    /** The results of a finished job. */
    resultUrls?: readonly string[];
    errorMessage?: string;
  }[];
}

/** The status of a queue run, worked out from the status of its jobs. */
export function getRunStatus(jobs: readonly { status: string }[]): QueueRunStatus {
  const has = (...wanted: QueueJobStatus[]) =>
    jobs.some(({ status }) => wanted.includes(status as QueueJobStatus));
  if (has('running')) return 'running';
  if (has('queued')) return 'queued';
  if (has('failed', 'blocked')) return 'failed';
  return has('done') ? 'done' : 'cancelled';
}

export const isFinishedJobStatus = (status: string) => status !== 'queued' && status !== 'running';
