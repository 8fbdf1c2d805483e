import type { Upload } from '../services/provider-status.ts';
import type { NodeType } from '../workflow-node.ts';
import type { LibraryReader } from './data-urls.ts';
import type { VideoInputPreparation } from './video-inputs.ts';

export interface ManagedMediaCredential {
  baseUrl: string;
  apiKey: string;
  userId?: string;
  /** The id that the requests of one usage have in common. */
  usageRequestId?: unknown;
}

export interface CredentialSource {
  /** Returns the current key. Throws `MANAGED_PROVIDER_UNAVAILABLE` if there is none yet. */
  getCredential(): ManagedMediaCredential;
  /** Fetches a new key from the account service. */
  repairCredential(): Promise<ManagedMediaCredential>;
}

/** A result: a data URL, or a file that was written during the download. */
export type ReceivedMedia = string | { path: string; mediaType: string };

export interface GatewayOrder extends RequestInit {
  upload?: Upload;
}

export interface MediaReceiver {
  /** Replaces `fetch` for requests to the gateway, whose answers can take long. */
  askGateway?(url: string, request: GatewayOrder): Promise<Response>;
  /** Replaces `fetch` for the addresses of results. */
  fetchLink?(url: string): Promise<Response>;
  /** Writes a clip to a file and returns its path. Without this, clips are kept in memory as texts. */
  receiveFile?(body: ReadableStream<Uint8Array>): Promise<string>;
}

export interface ManagedAsset {
  type: 'images' | 'videos';
  data: ReceivedMedia;
  prompt: string;
  metadata: {
    providerId: string;
    modelId: string;
    apiModelId: string;
    providerTaskId?: string;
    providerTaskKind?: string;
    /** The types of the media that it was made from. */
    inputTypes?: NodeType[];
  };
  /** An id for the result. If it is fetched twice, it is saved only once. */
  taskId?: string;
}

/** Sends requests to the gateway through the account service. Returns the responses with any status. */
export interface CloudRelay {
  createVideo?(body: object, upload: Upload): Promise<Response>;
  getVideoStatus?(taskId: string): Promise<Response>;
  getVideoContent?(taskId: string): Promise<Response>;
  /** If it returns undefined or status 404 or 405, the request is sent to the gateway directly. */
  createInteraction?(body: object, upload: Upload): Promise<Response | undefined>;
  getInteractionStatus?(interactionId: string): Promise<Response | undefined>;
}

export interface PollOptions {
  videoPollIntervalMs?: number;
  videoPollMaxIntervalMs?: number;
  videoTimeoutMs?: number;
  sleep?(ms: number): Promise<unknown>;
}

export interface ManagedMediaOptions
  extends CredentialSource,
    CloudRelay,
    MediaReceiver,
    VideoInputPreparation,
    PollOptions {
  saveAsset(asset: ManagedAsset): Promise<{ url: string }>;
  readLibraryAsset?: LibraryReader;
}
