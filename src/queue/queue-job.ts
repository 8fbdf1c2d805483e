import type { QueueJobStatus, QueueRunStatus } from '../../shared/agent/queue-ledger.ts';
import type { ModelSettings } from '../../shared/generation-settings.ts';
import type { RunRecord } from './run-record.ts';

export { getRunStatus, type QueueJobStatus } from '../../shared/agent/queue-ledger.ts';
export type FailurePolicy = 'halt_dependents' | 'continue_independent';
export type QueueOrigin = 'user' | 'agent';

/** The generation of one node, as part of a run. */
export interface QueueJob {
  jobId: string;
  runId: string;
  nodeId: string;
  jobType: 'generation' | 'media_op';
  expectedGenerationCount: 1 | 2 | 4;
  /** Ids of the nodes whose new results the job needs. */
  dependencies: readonly string[];
  status: QueueJobStatus;
  failurePolicy: FailurePolicy;
  /** The node's settings when the job was planned. If they have changed since, the job is outdated. */
  inputSignature: string;
  /** All of the node's settings then, such as a clip's length, which the signature lacks. */
  settings?: ModelSettings;
  /** The job waits until a later request starts it. */
  held: boolean;
  /** The run id of the request that started a held job. */
  releasedBy?: string;
  order: number;
  updatedAt?: string;
  awaitingPromptImprovement?: boolean;
  /**
   * The order was sent to the provider, so it must never be sent again, even if the backend has
   * lost it.
   */
  isSent?: boolean;
  /** The job was cancelled after its order was sent. It may still cost money and bring a result. */
  mayStillCome?: boolean;
  /** A cancelled job has brought a result after all. */
  cameLate?: boolean;
  /** What was ordered and its outcome. Missing until the job starts. */
  record?: RunRecord;
  /** The person has seen the outcome. */
  isRead?: boolean;
}

/** An accepted request, with a job for each of its nodes. */
export interface QueueRun {
  runId: string;
  origin: QueueOrigin;
  createdAt: string;
  updatedAt?: string;
  status: QueueRunStatus;
}

export interface QueueState {
  /** The project of the queue. Missing until the project is saved for the first time. */
  workflowId?: string;
  /** Sorted by `order`. Finished jobs stay as history. */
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
