export type QueueJobStatus = 'queued' | 'running' | 'done' | 'failed' | 'blocked' | 'cancelled';
export type QueueRunStatus = Exclude<QueueJobStatus, 'blocked'>;

/** What the window tells of its queue whenever that changes. */
export interface QueueLedgerSnapshot {
  source: 'client_queue_runtime' | 'client_queue_recovery';
  /** After a stored queue was restored. */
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
    /** What an ended job brought. */
    resultUrls?: readonly string[];
    errorMessage?: string;
  }[];
}

/** How one request to the queue stands, from how its jobs do. */
export function getRunStatus(jobs: readonly { status: string }[]): QueueRunStatus {
  const has = (...wanted: QueueJobStatus[]) =>
    jobs.some(({ status }) => wanted.includes(status as QueueJobStatus));
  if (has('running')) return 'running';
  if (has('queued')) return 'queued';
  if (has('failed', 'blocked')) return 'failed';
  return has('done') ? 'done' : 'cancelled';
}

export const hasEnded = (status: string) => status !== 'queued' && status !== 'running';
