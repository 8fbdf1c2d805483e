import type { QueueJobStatus, QueueRunStatus } from '../../shared/agent/queue-ledger.ts';
import type { RunRecord } from './run-record.ts';

export { getRunStatus, type QueueJobStatus } from '../../shared/agent/queue-ledger.ts';
export type FailurePolicy = 'halt_dependents' | 'continue_independent';
export type QueueOrigin = 'user' | 'agent';

/** One node of one run. */
export interface QueueJob {
  jobId: string;
  runId: string;
  nodeId: string;
  jobType: 'generation' | 'media_op';
  expectedGenerationCount: 1 | 2 | 4;
  /** The nodes whose new results it needs: those of the same request, and whatever it waited for. */
  dependencies: readonly string[];
  status: QueueJobStatus;
  failurePolicy: FailurePolicy;
  /** What the job was planned with: when the node says something else, the job is out of date. */
  inputSignature: string;
  /** Waits until somebody releases it. */
  held: boolean;
  /** The run of the request that did. */
  releasedBy?: string;
  order: number;
  updatedAt?: string;
  awaitingPromptImprovement?: boolean;
  /** The order was sent, so that it must never be sent again, even if no record knows it any more. */
  isSent?: boolean;
  /** Given up, or a part of it, too late to be sure that it costs nothing: the queue offers what it still brings. */
  mayStillCome?: boolean;
  /** It did bring something after all. */
  cameLate?: boolean;
  /** Since it runs, or has ended. */
  record?: RunRecord;
  /** The person has seen how it ended. */
  isRead?: boolean;
}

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
