import type { ProviderGeneration } from '../workflow-node.ts';

export type GenerationPhase =
  | 'queued'
  | 'preparing'
  | 'submitting'
  | 'uploading'
  | 'running'
  | 'generating'
  | 'downloading'
  | 'saving'
  | 'reconnecting'
  | 'recovered'
  | (string & {});

export interface ProviderStatusEvent {
  phase?: GenerationPhase;
  label?: string;
  detail?: string;
  providerTaskId?: string;
  providerTaskKind?: string;
  providerState?: string;
  providerGeneration?: ProviderGeneration;
}

export type OnProviderStatus = (event: ProviderStatusEvent) => void;

/** How the person hears of an order that is to go out, and takes it back. */
export interface OrderWatch {
  onStatus?: OnProviderStatus;
  /** Aborted when the person gives the order up: what has not gone out by then stays here. */
  recall?: AbortSignal;
}
