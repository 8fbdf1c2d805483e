/**
 * What passes between the generation handlers, the recovery of interrupted tasks and the adapter of
 * each outside media service. An adapter is a set of operations without state between calls. It
 * sends the request that creates a paid task once, whatever happens to the answer, and reports the
 * task's id through `onStatus` before its first wait.
 */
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

interface AdapterRequest {
  prompt: string;
  aspectRatio?: string;
  resolution?: string;
  /** The catalog's id, trimmed and in lower case. */
  modelId: string;
  apiKey: string;
  onStatus?: OnProviderStatus;
}

export interface ImageAdapterRequest extends AdapterRequest {
  /** Input images as data URLs, in the order of the request. */
  imageBase64Array?: string[];
  imageQuality?: string;
  variations?: number;
}

export interface VideoAdapterRequest extends AdapterRequest {
  /** First and last frame as data URLs. */
  imageBase64?: string;
  lastFrameBase64?: string;
  /** Data URLs or public web addresses. */
  referenceImages?: string[];
  referenceVideos: string[];
  referenceAudios: string[];
  /** The video to edit, to extend or to take the motion from. */
  motionReferenceUrl?: string;
  duration?: number;
  generateAudio: boolean;
  videoMode?: VideoMode;
  draftId?: string;
}

export type VideoMode =
  | 'standard'
  | 'frame-to-frame'
  | 'extend'
  | 'reference'
  | 'motion-control'
  | 'draft-enhance'
  | 'video-edit';

/** How a result came about; it travels with the answer, the sidecar, the job and the node. */
export type ProviderGeneration = {
  providerId: string;
  modelId: string;
  generatedAt: string;
  apiModelId?: string;
  providerTaskId?: string;
  providerTaskKind?: string;
  interactionId?: string;
  draftId?: string;
  /** The provider can go on from its own stored state. */
  statefulEditable?: boolean;
};

/** What became of a task that an earlier request started. */
export interface ProviderTaskRecord {
  status: 'success' | 'error' | 'pending';
  providerState?: string;
  resultUrls?: string[];
  /** One entry for each image; null where the image came as data. */
  imageResultUrls?: (string | null)[] | null;
  videoBuffer?: Buffer;
  imageBuffer?: Buffer;
  imageBuffers?: Buffer[];
  errorMessage?: string;
  errorCode?: string;
  statusCode?: number;
  providerError?: unknown;
  cost?: number | null;
  resultCosts?: number[];
  creditsConsumed?: number;
  costTime?: number;
  providerCost?: number;
  draftId?: string;
  progress?: number;
  /** The provider's own answer: for logs, never shown. */
  raw?: unknown;
}
