import type { GenerationFailure } from '../../shared/generation-answers.ts';

export const GENERATION_JOB_TYPES = ['image', 'video', 'generation'] as const;
export const GENERATION_JOB_STATUSES = [
  'queued',
  'running',
  'succeeded',
  'failed',
  'cancelled',
] as const;

/**
 * What the backend remembers of a job beside its columns. Most of these fields decide whether money is
 * spent again, so that each one has its name and type here. Providers add their own details under their id.
 */
export interface JobMetadata {
  /** The process that serves the request for the job. */
  process?: string;
  requestedVariations?: number;
  /** The way in which the order was signed in, which is also used to ask for its result. */
  credentialMode?: 'api-key' | 'oauth';
  /** The order may have reached its service, and may therefore have cost money. */
  submitted?: boolean;
  /** The service's own answer to a failed order. */
  failure?: GenerationFailure;
  /** The number of times that a process has begun to fetch the results and ended before it had them. */
  deliveries?: number;
  /** The time in which the service said again and again that the task isn't finished. */
  pendingMs?: number;
  /** The time of its last such answer. */
  pendingAt?: number;
  savedResults?: SavedResults;
  /** The reason why some results are missing, as a sentence for people. */
  missingResults?: string;
  /** The job has ended without results that were made, and that its host may still deliver. */
  awaitsLate?: boolean;
}

/** The results of an unfinished job that are in the library already, while others are missing. */
export interface SavedResults {
  resultUrls: string[];
  /** The reason why the others are missing. */
  missingResults?: string;
  /** How often the missing ones were fetched in vain since then. */
  tries: number;
}

/** One attempt of a canvas node to generate something. */
export interface GenerationJob {
  jobId: string;
  workflowId: string;
  nodeId: string;
  attempt: number;
  runId?: string;
  type: (typeof GENERATION_JOB_TYPES)[number];
  status: (typeof GENERATION_JOB_STATUSES)[number];
  phase?: string;
  providerId?: string;
  provider?: string;
  model?: string;
  providerTaskId?: string;
  providerTaskKind?: string;
  providerState?: string;
  label?: string;
  detail?: string;
  errorMessage?: string;
  prompt?: string;
  inputSignature?: string;
  resultUrl?: string;
  resultUrls: string[];
  providerGeneration: Record<string, unknown>;
  metadata: JobMetadata;
  createdAt: string;
  startedAt?: string;
  updatedAt: string;
  completedAt?: string;
}
