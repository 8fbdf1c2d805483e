import { Failure } from '../../../shared/failure.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { followTask } from '../../../shared/services/follow-task.ts';
import {
  MAY_HAVE_BEEN_CHARGED,
  type OrderWatch,
  paidRequest,
} from '../../../shared/services/paid-request.ts';
import type { ImageAdapterRequest, ProviderTaskRecord } from '../providers/provider-adapter.ts';
import {
  createFalTerminalError,
  extractFalDraftId,
  extractFalResultFailure,
  extractFalResultUrls,
} from './answers.ts';
import { configureFal, type FalConnection } from './connection.ts';
import type { FalModelCall } from './model-call.ts';

const POLL_INTERVAL_MS = 1000;
/**
 * The backend ends its requests after 25 minutes, and the result has to be fetched as well; a task
 * that takes longer is left to recovery.
 */
const LONGEST_WAIT_MS = 15 * 60_000;
const LABEL = 'Waiting on Fal';

export interface FalResult {
  resultUrls: string[];
  /** The first of them. */
  videoUrl: string;
  draftId?: string;
  taskId: string;
  /** The endpoint: a task can only be asked for together with it. */
  providerTaskKind: string;
}

/** Sends the one request that costs money. */
const submit = ({ endpoint, input }: FalModelCall, { ask }: FalConnection, watch: OrderWatch) =>
  paidRequest(
    'Fal',
    async () => {
      const failure = 'Fal queue submit failed';
      const id = requestIdOf(await ask(`/${endpoint}`, { body: input, failure }));
      if (id) return id;
      throw new Failure(
        `Fal ${endpoint} accepted the request without returning a request id. ${MAY_HAVE_BEEN_CHARGED}`,
      );
    },
    watch,
  );

function requestIdOf(answer: unknown) {
  if (typeof answer === 'string') return answer;
  const { requestId, request_id, id } = (answer ?? {}) as Record<string, unknown>;
  return String(requestId || request_id || id || '');
}

/** Submits a request and follows it to its result. */
export async function subscribeFal(
  call: FalModelCall,
  connection: FalConnection,
  { signal, ...watch }: OrderWatch & Pick<ImageAdapterRequest, 'signal'>,
): Promise<FalResult> {
  const { endpoint } = call;
  const { onStatus } = watch;
  const requestId = await submit(call, connection, watch);
  const report = (phase: string, providerState: string, detail: string) =>
    onStatus?.({
      phase,
      providerState,
      detail,
      label: LABEL,
      providerTaskId: requestId,
      providerTaskKind: endpoint,
    });
  report('running', 'IN_QUEUE', 'Fal task accepted by provider');

  let reported: string | undefined;
  const { resultUrls = [], draftId } = await followTask(
    () => readTask(connection, endpoint, requestId),
    {
      service: 'Fal',
      limitMs: LONGEST_WAIT_MS,
      pauseMs: POLL_INTERVAL_MS,
      describeEnd: createFalTerminalError,
      signal,
      onPending({ providerState }) {
        // It is asked for every second, and each report is written to the disk.
        if (!providerState || providerState === reported) return;
        reported = providerState;
        const isQueued = providerState === 'IN_QUEUE';
        report('running', providerState, `Fal task is ${isQueued ? 'queued' : 'running'}`);
      },
    },
  );
  const [videoUrl] = resultUrls;
  if (!videoUrl) throw new Failure(`Fal ${endpoint} completed without a result URL`);
  report('downloading', 'COMPLETED', 'Fal task finished. Fetching result');
  return { resultUrls, videoUrl, draftId, taskId: requestId, providerTaskKind: endpoint };
}

interface FalTask {
  /** The endpoint that took the request. */
  modelId: string;
  requestId: string;
  apiKey: string;
}

/** What became of a request that an earlier call submitted. */
export async function getFalTaskRecord({
  modelId: endpoint,
  requestId,
  apiKey,
}: FalTask): Promise<ProviderTaskRecord> {
  if (!endpoint || !requestId) {
    throw new Failure('Fal task recovery requires modelId and requestId');
  }
  return readTask(configureFal(apiKey), endpoint, requestId);
}

/** Takes a request out of the queue, where it costs nothing. One that has begun is paid for. */
export async function cancelFalTask({ modelId, requestId, apiKey }: FalTask) {
  const connection = configureFal(apiKey);
  const { providerState } = await readTask(connection, modelId, requestId);
  if (providerState !== 'IN_QUEUE') throw new Failure('Fal has begun this task already');
  const path = `${pathOf(modelId, requestId)}/cancel`;
  await connection.ask(path, { method: 'PUT', failure: 'Fal cancel failed' });
}

/** A request is found below the first two parts of the endpoint that took it. */
const pathOf = (endpoint: string, requestId: string) =>
  `/${endpoint.split('/', 2).join('/')}/requests/${encodeURIComponent(requestId)}`;

/**
 * fal's word on a request. A request that failed is "COMPLETED" with an error, or tells its reason to
 * whoever asks for the result; every other trouble is that of a gateway on the way.
 */
async function readTask(
  { ask }: FalConnection,
  endpoint: string,
  requestId: string,
): Promise<ProviderTaskRecord> {
  const path = pathOf(endpoint, requestId);
  const read = (path: string, failure: string) => ask(path, { failure });

  const status = fieldsOf(await read(`${path}/status?logs=1`, 'Fal status failed'));
  const providerState =
    String(status.status ?? '')
      .trim()
      .toUpperCase() || 'RUNNING';
  const isFinished = ['COMPLETED', 'SUCCESS', 'SUCCEEDED'].includes(providerState);
  const hasFailed = ['FAILED', 'ERROR', 'CANCELED', 'CANCELLED'].includes(providerState);
  if (hasFailed || (isFinished && status.error)) {
    const errorMessage = String(status.error || status.message || 'Fal task failed');
    return { status: 'error', providerState, errorMessage, raw: status };
  }
  if (!isFinished) return { status: 'pending', providerState, raw: status };

  let result: unknown;
  try {
    result = await read(path, 'Fal result failed');
  } catch (error) {
    const errorMessage = extractFalResultFailure(error);
    if (!errorMessage) throw error;
    const { statusCode, providerError: raw } = error as Failure;
    return { status: 'error', providerState: 'FAILED', errorMessage, statusCode, raw };
  }
  const resultUrls = extractFalResultUrls(result);
  if (!resultUrls.length) throw new Failure('Fal task completed without a result URL');
  const draftId = extractFalDraftId(result);
  return { status: 'success', providerState, resultUrls, draftId, raw: { status, result } };
}
