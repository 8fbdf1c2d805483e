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

/** The backend's settings; one of the flags ties a run to one kind of credential. */
export interface GenerationSettings extends AppLocals {
  BYOK_API_KEY_ONLY?: boolean;
  XAI_OAUTH_ONLY?: boolean;
}

/**
 * All that the application knows of one outside media service. A new one is a module with such an
 * entry and a line in `generation/provider-table.ts`; handlers, recovery, key routes and the model picker
 * read the table.
 */
export interface GenerationProvider {
  /** As in the catalog's list of providers, in `api-keys.json` and in `ProviderGeneration`. */
  id: string;
  /** In sentences such as "Failed to download video from Fal". */
  label: string;
  /** The settings that hold its credential, all of them needed. */
  keys: ProviderKeyName[];
  /**
   * What the adapter's calls take as `apiKey`. Without one it fails through `requireCredential`, with
   * the sentence that the user reads, before the service is asked for anything.
   */
  credential(settings: GenerationSettings): string | Promise<string>;
  /**
   * Fails with the reason when the service refuses the keys, given under their names in `keys`; the
   * error's `statusCode` is then the service's own.
   */
  checkKeys(keys: ProviderKeys): Promise<void>;
  /** What is left to spend. */
  readBalance?(keys: ProviderKeys): Promise<ProviderBalance>;
  /** Called after the user's keys were put to use or removed. */
  onKeysChanged?(change: 'saved' | 'deleted'): void;
  images?: ImageBranch;
  videos?: VideoBranch[];
  tasks?: TaskReader[];
}

export interface Branch<Request> {
  /** Takes the model id trimmed and in lower case. The first branch of the table that says yes runs. */
  serves(modelId: string): boolean;
  /** Calls one operation of the adapter, once: it may cost the user money. */
  generate(request: Request): Promise<GeneratedResult | AcceptedTask>;
}
export type ImageBranch = Branch<ImageAdapterRequest>;
export type VideoBranch = Branch<VideoAdapterRequest>;

/** The service has taken the order and tells the result later: its task reader will ask for it. */
export interface AcceptedTask extends ProviderStatusEvent {
  status: 'pending';
  providerTaskId: string;
}

/** What an adapter's answer comes down to. The caller fetches, saves and describes the media. */
export interface GeneratedResult {
  /** A list of pictures is answered and described as one, also when it holds a single picture. */
  media: GeneratedMedia | GeneratedMedia[];
  providerTaskId?: string;
  providerTaskKind?: string;
  /** A video gets one made of the other fields when its branch gives none. */
  providerGeneration?: ProviderGeneration;
  providerCost?: number;
  /** What the sidecar and the job keep under the provider's id. */
  providerDetails?: Record<string, unknown>;
}

/**
 * Finds out what became of a paid task; it never starts one. What it returns is the service's word on
 * the task. When it throws, the service could not be asked, which says nothing about the task.
 */
export interface TaskReader {
  /** "fal", "google-veo": unique among all readers. */
  id: string;
  providerLabel: string;
  waitingLabel: string;
  /** All texts are trimmed and in lower case, and empty when the job lacks them. */
  reads(task: { providerId: string; label: string; modelId: string; kind: string }): boolean;
  recover(job: GenerationJob, apiKey: string): Promise<ProviderTaskRecord>;
  /** Stops a task before it costs anything; fails when the service can't any more. */
  cancel?(job: GenerationJob, apiKey: string): Promise<void>;
  /** Results of a request that broke off are left to this reader, instead of failing. */
  resumes: ('image' | 'video')[];
}
