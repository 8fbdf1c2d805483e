import type { ProviderGeneration } from './workflow-node.ts';

interface GenerationFields {
  resultUrl?: string;
  resultUrls?: string[];
  /** The reason why some of the paid results could not be fetched or saved. */
  missingResults?: string;
  providerGeneration?: ProviderGeneration;
  generationStartedAt?: string;
  phase?: string;
  label?: string;
  detail?: string;
  providerTaskId?: string;
  providerTaskKind?: string;
}

/**
 * The answer to a generation request. With the status "pending" it has no results yet: the node's
 * generation status brings them.
 */
export interface GenerationResult extends GenerationFields {
  status?: 'success' | 'pending';
}

export type GenerationFailure = {
  code?: string;
  statusCode?: number;
  providerError?: unknown;
};

/** The state of a node's latest generation. */
export interface GenerationStatusResponse extends GenerationFields {
  status: 'success' | 'pending' | 'error' | 'none';
  type?: 'image' | 'video';
  provider?: string;
  model?: string;
  prompt?: string;
  providerState?: string;
  errorMessage?: string;
  /** What the service answered to a failed order, from which the window finds the right advice. */
  failure?: GenerationFailure;
  createdAt?: string;
  updatedAt?: string;
  /**
   * All runs that had results, newest first. `resultUrls` above may combine the results of several
   * runs.
   */
  history?: Pick<GenerationFields, 'resultUrls' | 'generationStartedAt'>[];
}

/**
 * The error message of a generation that was cancelled before it cost anything. Stored generations
 * are recognised by exactly this text.
 */
export const GENERATION_CANCELLED = 'Generation cancelled';

/** Part of each refusal of an order that is being made already. The window waits for that one instead. */
export const ALREADY_RUNNING = 'already running for this node';

/**
 * The time when the generation started, in milliseconds since the epoch; NaN when it is unknown.
 */
export const generationStartMs = ({
  generationStartedAt,
  createdAt,
  updatedAt,
}: GenerationStatusResponse) => Date.parse(generationStartedAt ?? createdAt ?? updatedAt ?? '');
