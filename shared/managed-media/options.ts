import type { VideoInputPreparation } from './video-inputs.ts';

export interface ManagedMediaCredential {
  baseUrl: string;
  apiKey: string;
  userId?: string;
  /** Ties the requests of one usage together. */
  usageRequestId?: unknown;
}

export interface CredentialSource {
  /** Throws `MANAGED_PROVIDER_UNAVAILABLE` when there is none yet. */
  getCredential(): ManagedMediaCredential;
  /** A fresh one from the account service. */
  repairCredential(): Promise<ManagedMediaCredential>;
}

/** A data URL, or a file that was written while it came. */
export type ReceivedMedia = string | { path: string; mediaType: string };

export interface MediaReceiver {
  /** Asks the gateway, which may need long for its answer; a page has only its own `fetch`. */
  askGateway?(url: string, request: RequestInit): Promise<Response>;
  /** Fetches what a service points to; a page has only its own `fetch`. */
  fetchLink?(url: string): Promise<Response>;
  /** Writes a clip to the disk and tells where. Without it a clip has to fit into one text. */
  receiveFile?(body: ReadableStream<Uint8Array>): Promise<string>;
}

export interface ManagedAsset {
  type: 'images' | 'videos';
  data: ReceivedMedia;
  prompt: string;
  metadata: Record<string, string>;
  /** Told again by whoever fetches the same medium again, so that it is kept once. */
  taskId?: string;
}

/** The account service's way to the gateway. Each answer comes unread, whatever its status. */
export interface CloudRelay {
  createVideo?(body: object): Promise<Response>;
  getVideoStatus?(taskId: string): Promise<Response>;
  getVideoContent?(taskId: string): Promise<Response>;
  /** Nothing, or status 404 or 405, sends the request to the gateway itself. */
  createInteraction?(body: object): Promise<Response | undefined>;
  getInteractionStatus?(interactionId: string): Promise<Response | undefined>;
}

export type LibraryReader = (
  path: string,
) => Promise<{ bytes: Uint8Array; mediaType?: string } | undefined>;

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
