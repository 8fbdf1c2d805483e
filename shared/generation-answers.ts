import type { NodeProviderGeneration } from './workflow-node.ts';

interface GenerationFields {
  resultUrl?: string;
  resultUrls?: string[];
  providerGeneration?: NodeProviderGeneration;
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
  errorMessage?: string;
  createdAt?: string;
  updatedAt?: string;
  /** Every run that brought something, newest first; `resultUrls` may hold the results of all. */
  history?: Pick<GenerationFields, 'resultUrls' | 'generationStartedAt'>[];
}
