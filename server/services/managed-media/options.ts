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

export interface ManagedAsset {
  type: 'images' | 'videos';
  /** A data URL. */
  data: string;
  prompt: string;
  metadata: Record<string, string>;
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

export interface ManagedMediaOptions extends CredentialSource, CloudRelay, PollOptions {
  saveAsset(asset: ManagedAsset): Promise<{ url: string }>;
  readLibraryAsset?: LibraryReader;
}
