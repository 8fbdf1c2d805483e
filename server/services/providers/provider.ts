import type { ProviderBalance } from '../../../shared/provider-keys.ts';
import type { ProviderGeneration } from '../../../shared/workflow-node.ts';
import type { AppLocals, ProviderKeyName } from '../../app-locals.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import type {
  GeneratedMedia,
  ImageAdapterRequest,
  ProviderStatusEvent,
  ProviderTaskRecord,
  VideoAdapterRequest,
} from './provider-adapter.ts';

export type ProviderKeys = Partial<Record<ProviderKeyName, string>>;

/** The backend's settings. One of the flags limits a run to one kind of credential. */
export interface BackendSettings extends AppLocals {
  BYOK_API_KEY_ONLY?: boolean;
  XAI_OAUTH_ONLY?: boolean;
}

/**
 * Everything that the application needs to know about a provider. To add one, write a module with
 * such an entry and list it in `generation/provider-table.ts`; the handlers, the recovery, the key
 * routes and the model picker read that table.
 */
export interface GenerationProvider {
  /** The provider's id, as in the catalog, in `api-keys.json` and in `ProviderGeneration`. */
  id: string;
  /** The name for messages such as "Failed to download video from Fal". */
  label: string;
  /** The names of the keys. All of them are required. */
  keys: ProviderKeyName[];
  /**
   * The credential that the adapter gets as `apiKey`. Throws with `requireCredential` when it is
   * missing, so that the user sees what to do before anything is sent.
   */
  credential(settings: BackendSettings): string | Promise<string>;
  /** Throws when the service refuses the keys. The error's `statusCode` is that of the service. */
  checkKeys(keys: ProviderKeys): Promise<void>;
  /** Reads the remaining balance. */
  readBalance?(keys: ProviderKeys): Promise<ProviderBalance>;
  /** Called after the user's keys were saved or deleted. */
  onKeysChanged?(change: 'saved' | 'deleted'): void;
  images?: ImageBranch;
  videos?: VideoBranch[];
  tasks?: ProviderTaskRecoveryAdapter[];
}

export interface Branch<Request> {
  /**
   * Whether this branch handles the model, given by its trimmed id in lower case. The first branch
   * that does is used.
   */
  serves(modelId: string): boolean;
  /** Sends one request to the provider. It may cost money, so it is never repeated. */
  generate(request: Request): Promise<GeneratedResult | AcceptedTask>;
}
export type ImageBranch = Branch<ImageAdapterRequest>;
type VideoBranch = Branch<VideoAdapterRequest>;

/**
 * The answer of a provider that accepts the order and delivers the result later. Recovery then
 * fetches it.
 */
export interface AcceptedTask extends ProviderStatusEvent {
  status: 'pending';
  providerTaskId: string;
}

/** The results of a generation. The caller downloads, saves and describes them. */
export interface GeneratedResult {
  /** A list is stored as a list, even if it has only one picture. */
  media: GeneratedMedia | GeneratedMedia[];
  providerTaskId?: string;
  providerTaskKind?: string;
  /** The provider's details. For a video without them, they are made from the other fields. */
  providerGeneration?: ProviderGeneration;
  providerCost?: number;
  /** Details that are stored with the result's description and the job. */
  providerDetails?: Record<string, unknown>;
}

/**
 * Reads the state of a paid task, and never starts one. An error that it throws means that the
 * service could not be asked, and says nothing about the task.
 */
export interface ProviderTaskRecoveryAdapter {
  /** An id such as "fal" or "google-veo", which no other entry has. */
  id: string;
  providerLabel: string;
  waitingLabel: string;
  /**
   * Whether the task belongs to this entry. All texts are trimmed and in lower case, and empty when
   * unknown.
   */
  reads(task: { providerId: string; label: string; modelId: string; kind: string }): boolean;
  recover(job: GenerationJob, apiKey: string): Promise<ProviderTaskRecord>;
  /** Stops a task before it costs anything. Throws when it is too late. */
  cancel?(job: GenerationJob, apiKey: string): Promise<void>;
  /** The types of results that can still be fetched after their request has broken off. */
  resumes: ('image' | 'video')[];
}
