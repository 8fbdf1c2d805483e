import { lowerCaseOf } from '../../../shared/fields.ts';
import type {
  ImageGenerationRequest,
  VideoGenerationRequest,
} from '../../../shared/generation-requests.ts';
import type { GenerationReport } from '../generationTracker.ts';
import { getProviderId, getProviderLabel } from '../providers/model-provider.ts';
import type { BackendSettings, Branch, GenerationProvider } from '../providers/provider.ts';
import type { ImageAdapterRequest, VideoAdapterRequest } from '../providers/provider-adapter.ts';

export type SentRequest = ImageGenerationRequest | VideoGenerationRequest;
type AdapterRequest = ImageAdapterRequest | VideoAdapterRequest;

/** The fields that all adapters get, for images and videos. */
type CommonFields = 'sent' | 'prompt' | 'modelId' | 'apiKey' | 'jobId' | 'onStatus';

/** The differences between image and video generation. */
export interface GenerationKind<Sent extends SentRequest, Request extends AdapterRequest> {
  type: 'image' | 'video';
  defaultModel: string;
  /** Checks the request's body. The code after this relies on its types. */
  read(body: unknown): Promise<Sent>;
  modelOf(sent: Sent): string | undefined;
  branchesOf(provider: GenerationProvider): (Branch<Request> | undefined)[];
  /** A reason to refuse the request with the status 400, besides the common ones. */
  refuse?(run: NodeRun<Sent>): string | undefined;
  /** Reads and checks the media and settings for the adapter. */
  prepare(run: NodeRun<Sent>): Promise<Omit<Request, CommonFields>>;
  /** Fields for the result's description, besides prompt, model and task. */
  describe?(run: NodeRun<Sent>): Record<string, unknown>;
}

/** One generation request while it is being served. */
export interface NodeRun<Sent extends SentRequest = SentRequest> {
  sent: Sent;
  settings: BackendSettings;
  /**
   * The requested model in lower case without spaces around it; empty when the request names none.
   */
  modelId: string;
  /** The requested model as it was sent, or the default. */
  model: string;
  providerId: string;
  nodeId: string;
  /** The fields that identify the run in all reports to the tracker. */
  identity: GenerationReport & { type: 'image' | 'video'; provider: string; prompt: string };
  /** The word for the result in messages. */
  typeName: 'Image' | 'Video';
  /** The provider's task, as far as it is known. */
  task: Pick<GenerationReport, 'providerTaskId' | 'providerTaskKind' | 'providerGeneration'>;
  isTracked: boolean;
  signals?: Pick<AdapterRequest, 'cancelSignal' | 'signal'>;
  apiKey?: string;
}

export async function startRun<Sent extends SentRequest, Request extends AdapterRequest>(
  kind: GenerationKind<Sent, Request>,
  body: unknown,
  settings: BackendSettings,
): Promise<NodeRun<Sent>> {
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
    modelId: lowerCaseOf(sentModel),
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
    typeName: kind.type === 'video' ? 'Video' : 'Image',
    task: {},
    isTracked: false,
  };
}
