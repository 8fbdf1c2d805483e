import type { Dispatcher } from 'undici';
import type { VideoGenerationRequest } from '../../../shared/generation-requests.ts';
import type { OnProviderStatus } from '../../../shared/services/provider-status.ts';
import type { ProviderGeneration } from '../../../shared/workflow-node.ts';

/**
 * What passes between the generation handlers, the recovery of interrupted tasks and the adapter of
 * each outside media service. An adapter is a set of operations without state between calls. It
 * sends the request that creates a paid task once, whatever happens to the answer, and reports the
 * task's id through `onStatus` before its first wait.
 */
export type * from '../../../shared/services/provider-status.ts';

/** What every order of a picture or a clip comes with. */
interface AdapterRequest {
  prompt: string;
  aspectRatio?: string;
  resolution?: string;
  /** The catalog's id, trimmed and in lower case; empty when the request names no model. */
  modelId: string;
  apiKey: string;
  /** Some services take the id of a task from whoever orders it. */
  jobId?: string;
  onStatus: OnProviderStatus;
  /** Aborted when the person gives the order up: what has not gone out by then stays here. */
  recall?: AbortSignal;
  /** Aborted once the service has stopped the task because the person gave it up. */
  signal?: AbortSignal;
}

export interface ImageAdapterRequest extends AdapterRequest {
  /** Input images as data URLs, in the order of the request. */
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
  /** First and last frame as data URLs. */
  imageBase64?: string;
  lastFrameBase64?: string;
  /** Data URLs or public web addresses. */
  referenceImages: string[];
  referenceVideos: string[];
  referenceAudios: string[];
  /**
   * The video to edit, to extend or to take the motion from: a data URL or a public web address. One
   * that the service keeps itself comes by its address in the library.
   */
  motionReferenceUrl?: string;
  /** How that video came about. */
  sourceVideoProviderGeneration?: Partial<ProviderGeneration>;
  duration?: number;
  generateAudio: boolean;
  videoMode?: VideoMode;
  webSearch: boolean;
  draftId?: string;
  /** Where a service may tell of the end of its task; Morlavex itself asks for it. */
  callBackUrl?: string;
  /** Where a service's normalised inputs may be kept for inspection. */
  debugImagesDir?: string;
  debugNodeId?: string;
}

/** What an adapter's own operations take: all but the credential has a default. */
export type Order<Request extends { apiKey: string }> = Partial<Request> & Pick<Request, 'apiKey'>;

export type VideoMode = NonNullable<VideoGenerationRequest['videoMode']>;

/**
 * Bytes, or the address that they are fetched from. `headers` go to the service's own host only;
 * `proxy` is the way there where the person has set one.
 */
export type GeneratedMedia =
  | { bytes: Buffer; extension: string }
  | { url: string; headers?: Record<string, string>; proxy?: Dispatcher }
  /** Made, and kept by the service for this reason. */
  | { withheld: string };

/** What became of a task that an earlier request started. */
export interface ProviderTaskRecord {
  status: 'success' | 'error' | 'pending';
  providerState?: string;
  /** In place of all fields below that tell of results. */
  media?: GeneratedMedia[];
  resultUrls?: string[];
  /** What the service wants to see before it hands out the files behind its addresses. */
  resultHeaders?: Record<string, string>;
  /** The way to these addresses where the person has set one. */
  resultProxy?: Dispatcher;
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
  /** What the result's description keeps under the provider's id, beside the cost. */
  providerDetails?: Record<string, unknown>;
  draftId?: string;
  progress?: number;
  /** The provider's own answer: for logs, never shown. */
  raw?: unknown;
}
