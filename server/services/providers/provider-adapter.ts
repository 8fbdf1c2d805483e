import type { Dispatcher } from 'undici';
import type { VideoGenerationRequest } from '../../../shared/generation-requests.ts';
import type { ClipMeasures } from '../../../shared/models/source-settings.ts';
import type { OnProviderStatus } from '../../../shared/services/provider-status.ts';
import type { ProviderGeneration } from '../../../shared/workflow-node.ts';

/**
 * The types that the generation handlers, the recovery and the providers' adapters share. An
 * adapter keeps no state between calls. It sends a paid request only once, whatever the answer, and
 * reports the task's id through `onStatus` before it starts to wait.
 */
export type * from '../../../shared/services/provider-status.ts';

/** The fields of every request for a picture or a video. */
interface AdapterRequest {
  prompt: string;
  aspectRatio?: string;
  resolution?: string;
  /**
   * The model's id from the catalog, trimmed and in lower case; empty when the request names none.
   */
  modelId: string;
  apiKey: string;
  /** The id of the job, for services that let the caller choose the task's id. */
  jobId?: string;
  onStatus: OnProviderStatus;
  /** Aborted when the user cancels. A request that has not been sent yet is then not sent. */
  cancelSignal?: AbortSignal;
  /** Aborted when the service has stopped the task after the user cancelled it. */
  signal?: AbortSignal;
}

export interface ImageAdapterRequest extends AdapterRequest {
  /** The input pictures as data URLs, in the order of the request. */
  imageBase64Array: string[];
  imageQuality?: string;
  variations: number;
  transparentBackground?: boolean;
  webSearch?: boolean;
  imageSearch?: boolean;
  thinkingLevel?: string;
  previousInteractionId?: string;
}

export interface VideoAdapterRequest extends AdapterRequest {
  /** The first and the last frame, as data URLs. */
  imageBase64?: string;
  lastFrameBase64?: string;
  /** Reference media, as data URLs or public web addresses. */
  referenceImages: string[];
  referenceVideos: string[];
  referenceAudios: string[];
  /**
   * The video to edit, to extend or to take the motion from, as a data URL or a public web address.
   * A video that the provider has kept itself is given by its library address.
   */
  motionReferenceUrl?: string;
  /** Its length and size; undefined where they can't be read. */
  sourceMeasures?: ClipMeasures;
  /** The provider's details of that video's own generation. */
  sourceVideoProviderGeneration?: Partial<ProviderGeneration>;
  duration?: number;
  generateAudio: boolean;
  videoMode?: VideoMode;
  webSearch: boolean;
  draftId?: string;
  /**
   * The address that the provider may call when the task is finished. Morlavex itself doesn't rely
   * on it.
   */
  callBackUrl?: string;
  /** The folder where resized input pictures are saved for debugging. */
  debugImagesDir?: string;
  debugNodeId?: string;
}

/** A request to an adapter's function. Only the credential is required. */
export type Order<Request extends { apiKey: string }> = Partial<Request> & Pick<Request, 'apiKey'>;

export type VideoMode = NonNullable<VideoGenerationRequest['videoMode']>;

/**
 * A result: its bytes, or the address to download it from. `headers` may only be sent to the
 * provider's own host; `proxy` is the one that the user has set.
 */
export type GeneratedMedia =
  | { bytes: Buffer; extension: string }
  | { url: string; headers?: Record<string, string>; proxy?: Dispatcher }
  /** The reason why the provider made the result but doesn't deliver it. */
  | { withheld: string };

/** The state of a task that an earlier request started. */
export interface ProviderTaskRecord {
  status: 'success' | 'error' | 'pending';
  providerState?: string;
  /** The results. With it, the other fields for results are ignored. */
  media?: GeneratedMedia[];
  resultUrls?: string[];
  /** The headers needed to download the results. */
  resultHeaders?: Record<string, string>;
  /** The proxy through which the results are downloaded, if the user has set one. */
  resultProxy?: Dispatcher;
  /** One entry for each picture; null if the picture was returned as data. */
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
  /** Details that are stored in the result's description, besides the cost. */
  providerDetails?: Record<string, unknown>;
  draftId?: string;
  progress?: number;
  /** The provider's original answer, only for logs. */
  raw?: unknown;
}
