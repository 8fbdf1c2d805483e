import type {
  ImageGenerationRequest,
  VideoGenerationRequest,
} from '../../../shared/generation-requests.ts';
import type { GenerationReport } from '../generationTracker.ts';
import { getProviderId, getProviderLabel, normalizeModelId } from '../providers/model-provider.ts';
import type { Branch, GenerationProvider, GenerationSettings } from '../providers/provider.ts';
import type { ImageAdapterRequest, VideoAdapterRequest } from '../providers/provider-adapter.ts';

export type SentRequest = ImageGenerationRequest | VideoGenerationRequest;
type AdapterRequest = ImageAdapterRequest | VideoAdapterRequest;

/** What every adapter gets, whatever it makes. */
type CommonFields = 'sent' | 'prompt' | 'modelId' | 'apiKey' | 'jobId' | 'onStatus';

/** Where images and videos differ. */
export interface GenerationKind<Sent extends SentRequest, Request extends AdapterRequest> {
  type: 'image' | 'video';
  defaultModel: string;
  /** What came over the wire, as everything after this may trust it. */
  read(body: unknown): Promise<Sent>;
  modelOf(sent: Sent): string | undefined;
  branchesOf(provider: GenerationProvider): (Branch<Request> | undefined)[];
  /** Further reasons to answer 400 before anything is reserved. */
  refuse?(run: GenerationRun<Sent>): string | undefined;
  /** Reads and checks the media and settings that the adapter gets. */
  prepare(run: GenerationRun<Sent>): Promise<Omit<Request, CommonFields>>;
  /** What the sidecar keeps beside prompt, model and task. */
  describe?(run: GenerationRun<Sent>): Record<string, unknown>;
}

/** One request on its way. */
export interface GenerationRun<Sent extends SentRequest = SentRequest> {
  sent: Sent;
  settings: GenerationSettings;
  /** Trimmed and in lower case; empty when the request names none. */
  modelId: string;
  /** As sent, else the default. */
  model: string;
  providerId: string;
  nodeId: string;
  /** Names the run in every report to the tracker. */
  identity: GenerationReport & { provider: string; prompt: string };
  /** The provider's task, as far as its reports have told. */
  task: Pick<GenerationReport, 'providerTaskId' | 'providerTaskKind' | 'providerGeneration'>;
  isTracked: boolean;
  signals?: Pick<AdapterRequest, 'recall' | 'signal'>;
  apiKey?: string;
}

export async function startRun<Sent extends SentRequest, Request extends AdapterRequest>(
  kind: GenerationKind<Sent, Request>,
  body: unknown,
  settings: GenerationSettings,
): Promise<GenerationRun<Sent>> {
  const sent = await kind.read(body && typeof body === 'object' ? body : {});
  const sentModel = kind.modelOf(sent);
  const model = sentModel ?? kind.defaultModel;
  const providerId = getProviderId(model);
  const { nodeId = '', prompt, workflowId, runId, jobId: generationJobId } = sent;
  return {
    sent,
    settings,
    model,
    providerId,
    nodeId,
    modelId: normalizeModelId(sentModel),
    identity: {
      type: kind.type,
      providerId,
      model,
      provider: getProviderLabel(model),
      prompt,
      workflowId,
      runId,
      generationJobId,
    },
    task: {},
    isTracked: false,
  };
}
