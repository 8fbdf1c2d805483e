export const GENERATION_JOB_TYPES = ['image', 'video', 'generation'] as const;
export const GENERATION_JOB_STATUSES = [
  'queued',
  'running',
  'succeeded',
  'failed',
  'cancelled',
] as const;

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
  metadata: Record<string, unknown>;
  createdAt: string;
  startedAt?: string;
  updatedAt: string;
  completedAt?: string;
}
