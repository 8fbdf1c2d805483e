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
  /** False while nothing of the order is at its service: during an upload, and after a refusal. */
  isOrdered?: boolean;
  /** The service has all clips, so that another order can begin to send large ones. */
  hasClips?: true;
}

export type OnProviderStatus = (event: ProviderStatusEvent) => void;

/** The way of an order to its service, which takes minutes for large files. */
export interface Upload {
  /** Aborted when the person cancels. It ends the upload; what has arrived can't be taken back. */
  cancelSignal?: AbortSignal;
  /** Called when the upload takes long. */
  onSlow(): void;
  /** Called when a long upload has ended. */
  onSent(): void;
}

/** How a generation request reports its progress to the person, and how they can cancel it. */
export interface OrderWatch {
  onStatus?: OnProviderStatus;
  /**
   * Aborted when the person cancels the order. Requests that are not sent yet are then not sent at
   * all.
   */
  cancelSignal?: AbortSignal;
}
