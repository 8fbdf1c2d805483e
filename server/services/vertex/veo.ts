import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, listOf, lookUp, textOf } from '../../../shared/fields.ts';
import { getVideoReferenceImageLimit } from '../../../shared/providers.ts';
import { followTask } from '../../../shared/services/follow-task.ts';
import { requireOrdered } from '../../../shared/services/paid-request.ts';
import type {
  Order,
  ProviderStatusEvent,
  ProviderTaskRecord,
  VideoAdapterRequest,
} from '../providers/provider-adapter.ts';
import { createClient, modelPath, readInline, SERVICE } from './client.ts';

export const VERTEX_VEO_MODELS = {
  'vertex-veo-3.1-fast': 'veo-3.1-fast-generate-001',
  'vertex-veo-3.1-lite': 'veo-3.1-lite-generate-001',
};
export const VERTEX_OPERATION = 'vertex-operations';
const LOCATION = 'us-central1';
const LONGEST_SECONDS = 8;
const POLL_MS = 5000;
/** The longest wait for a task. Recovery takes care of longer ones. */
const LONGEST_WAIT_MS = 15 * 60_000;

export async function generateVertexVeoVideo(request: Order<VideoAdapterRequest>) {
  const { apiKey, modelId = '' } = request;
  const model = lookUp(VERTEX_VEO_MODELS, modelId);
  if (!model) throw new Failure(`Unsupported Google Vertex Veo model: ${modelId}`);
  const vertex = createClient(apiKey, LOCATION);
  const body = toVeoOrder(request);
  const { name } = await vertex.order(`${modelPath(model)}:predictLongRunning`, body, request);
  const operationName = textOf(name);
  const task = { providerTaskId: operationName, providerTaskKind: VERTEX_OPERATION };
  const videoBuffer = await followClip({ ...task, providerState: 'running' }, request, () =>
    getVertexVeoOperationRecord({ operationName, apiKey }),
  );
  return { videoBuffer, operationName, apiModelId: model };
}

/** Reports the task that Google has begun for an ordered clip, and waits for the clip. */
export async function followClip(
  task: ProviderStatusEvent,
  { onStatus, signal }: Order<VideoAdapterRequest>,
  read: () => Promise<ProviderTaskRecord>,
) {
  requireOrdered(task.providerTaskId, `${SERVICE} did not name the clip that it started.`);
  onStatus?.({ phase: 'running', label: `Waiting on ${SERVICE}`, ...task });
  const waiting = { service: SERVICE, limitMs: LONGEST_WAIT_MS, pauseMs: POLL_MS, signal };
  const { videoBuffer } = await followTask(read, waiting);
  return videoBuffer!;
}

function toVeoOrder(request: Order<VideoAdapterRequest>) {
  const { prompt = '', imageBase64, lastFrameBase64, modelId, duration, resolution } = request;
  const references = request.referenceImages ?? [];
  const most = getVideoReferenceImageLimit(modelId);
  if (references.length > 0 && most === 0) {
    throw new Failure('Veo 3.1 Lite does not support reference images.');
  }
  const isLarge = resolution === '1080p';
  const frames = {
    ...(imageBase64 && { image: readPicture(imageBase64) }),
    ...(imageBase64 && lastFrameBase64 && { lastFrame: readPicture(lastFrameBase64) }),
  };
  const asset = (dataUrl: string) => ({ image: readPicture(dataUrl), referenceType: 'asset' });
  const media =
    references.length > 0 ? { referenceImages: references.slice(0, most).map(asset) } : frames;
  // These videos are only available in full length.
  const isWhole = isLarge || 'referenceImages' in media || 'lastFrame' in media;
  const seconds = [4, 6].find((length) => length === Number(duration));
  return {
    instances: [{ prompt, ...media }],
    parameters: {
      sampleCount: 1,
      durationSeconds: (!isWhole && seconds) || LONGEST_SECONDS,
      resolution: isLarge ? '1080p' : '720p',
      aspectRatio: request.aspectRatio === '9:16' ? '9:16' : '16:9',
    },
  };
}

function readPicture(dataUrl: string) {
  const { mimeType, data } = readInline(dataUrl, 'Google Vertex expects a base64 data URL.');
  return { bytesBase64Encoded: data, mimeType };
}

/** The state of a video that was ordered earlier. */
export async function getVertexVeoOperationRecord({
  operationName,
  apiKey,
}: {
  operationName: string;
  apiKey: string;
}): Promise<ProviderTaskRecord> {
  const [, model] = /\/models\/([^/]+)\/operations\//.exec(operationName) ?? [];
  if (!model) throw new Failure('Google Vertex recovery requires the name of an operation.');
  const path = `${modelPath(model)}:fetchPredictOperation`;
  return describeOperation(await createClient(apiKey, LOCATION).ask(path, { operationName }));
}

function describeOperation({ done, error, response }: Fields): ProviderTaskRecord {
  if (!done) return { status: 'pending', providerState: 'running' };
  if (error) {
    const errorMessage = textOf(fieldsOf(error).message) || 'Google Vertex Veo generation failed.';
    return { status: 'error', providerState: 'failed', errorMessage };
  }
  const { videos, raiMediaFilteredReasons: reasons } = fieldsOf(response);
  const data = fieldsOf(listOf(videos)[0]).bytesBase64Encoded;
  if (data) {
    const videoBuffer = Buffer.from(`${data}`, 'base64');
    return { status: 'success', providerState: 'completed', videoBuffer };
  }
  const errorMessage =
    listOf(reasons).join(' ') || 'Google Vertex completed without inline video data.';
  return { status: 'error', providerState: 'completed', errorMessage };
}
