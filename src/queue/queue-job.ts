import type { QueueJobStatus } from '../generation/queue-stage.ts';

export type { QueueJobStatus } from '../generation/queue-stage.ts';
export type FailurePolicy = 'halt_dependents' | 'continue_independent';
export type QueueOrigin = 'user' | 'agent';

/** One node of one run. */
export interface QueueJob {
  jobId: string;
  runId: string;
  nodeId: string;
  jobType: 'generation' | 'media_op';
  expectedGenerationCount: 1 | 2 | 4;
  /** The nodes of the same request that have to be done before. */
  dependencies: readonly string[];
  status: QueueJobStatus;
  failurePolicy: FailurePolicy;
  /** What the job was planned with: when the node says something else, the job is out of date. */
  inputSignature: string;
  /** Waits until somebody releases it. */
  held: boolean;
  order: number;
  updatedAt?: string;
  awaitingPromptImprovement?: boolean;
}

export type QueueRunStatus = 'queued' | 'running' | 'done' | 'failed' | 'cancelled';

/** One request that was accepted. */
export interface QueueRun {
  runId: string;
  origin: QueueOrigin;
  createdAt: string;
  updatedAt?: string;
  status: QueueRunStatus;
}

export interface QueueState {
  /** The project that the queue belongs to; nothing until its first save. */
  workflowId?: string;
  /** In queue order; finished jobs stay as history. */
  jobs: readonly QueueJob[];
  runs: readonly QueueRun[];
}

export const EMPTY_QUEUE: QueueState = { jobs: [], runs: [] };

export const isLive = ({ status }: QueueJob) => status === 'queued' || status === 'running';

export const isExecuting = ({ jobs }: QueueState) =>
  jobs.some(({ status, held }) => status === 'running' || (status === 'queued' && !held));

export const getProgress = ({ jobs }: QueueState) => ({
  current: jobs.filter((job) => !isLive(job)).length,
  total: jobs.length,
});

export function getRunStatus(jobs: readonly QueueJob[]): QueueRunStatus {
  const has = (...wanted: QueueJobStatus[]) => jobs.some(({ status }) => wanted.includes(status));
  if (has('running')) return 'running';
  if (has('queued')) return 'queued';
  if (has('failed', 'blocked')) return 'failed';
  return has('done') ? 'done' : 'cancelled';
}
