import type { ProviderGeneration } from './workflow-node.ts';

interface GenerationFields {
  resultUrl?: string;
  resultUrls?: string[];
  /** Why some of the results that were paid for are not there. */
  missingResults?: string;
  providerGeneration?: ProviderGeneration;
  generationStartedAt?: string;
  phase?: string;
  label?: string;
  detail?: string;
  providerTaskId?: string;
  providerTaskKind?: string;
}

/** Of a generation request: its results, unless it is "pending". Then the node's status tells them. */
export interface GenerationAnswer extends GenerationFields {
  status?: 'success' | 'pending';
}

/** How the latest generation of a node stands. */
export interface GenerationStatus extends GenerationFields {
  status: 'success' | 'pending' | 'error' | 'none';
  type?: 'image' | 'video';
  provider?: string;
  model?: string;
  providerState?: string;
  errorMessage?: string;
  createdAt?: string;
  updatedAt?: string;
  /** Every run that brought something, newest first; `resultUrls` may hold the results of all. */
  history?: Pick<GenerationFields, 'resultUrls' | 'generationStartedAt'>[];
}

/** How an order ends that was given up before it cost anything. Records of it hold only these words. */
export const GENERATION_CANCELLED = 'Generation cancelled';

/** In milliseconds; NaN when nothing tells. */
export const startOf = ({ generationStartedAt, createdAt, updatedAt }: GenerationStatus) =>
  Date.parse(generationStartedAt ?? createdAt ?? updatedAt ?? '');
