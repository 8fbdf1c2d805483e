import { Failure } from '../../../shared/failure.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { finishedWithoutResult, followTask } from '../../../shared/services/follow-task.ts';
import {
  type OrderWatch,
  paidRequest,
  requireOrdered,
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
 * The longest wait for a task. It leaves time to fetch the result before the backend ends its
 * request after 25 minutes. Recovery takes care of longer tasks.
 */
const LONGEST_WAIT_MS = 15 * 60_000;
const LABEL = 'Waiting on Fal';

export interface FalResult {
  resultUrls: string[];
  /** The address of the first result. */
  videoUrl: string;
  draftId?: string;
  taskId: string;
  /** The endpoint, which is needed together with the task id to read the task. */
  providerTaskKind: string;
}

/** Sends the paid request and returns its id. */
async function submit(
  { endpoint, input }: FalModelCall,
  { ask }: FalConnection,
  watch: OrderWatch,
) {
  const order = { body: input, failure: 'Fal queue submit failed' };
  const answer = await paidRequest('Fal', () => ask(`/${endpoint}`, order), watch);
  const missing = `Fal ${endpoint} accepted the request without returning a request id.`;
  return requireOrdered(requestIdOf(answer), missing);
}

function requestIdOf(answer: unknown) {
  if (typeof answer === 'string') return answer;
  const { requestId, request_id, id } = (answer ?? {}) as Record<string, unknown>;
  return String(requestId || request_id || id || '');
}

/** Submits a request and waits for its result. */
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
        // Report only changes: the task is read every second, and each report is written to the
        // disk.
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
  /** The endpoint that received the request. */
  modelId: string;
  requestId: string;
  apiKey: string;
}

/** The state of a task that was submitted earlier. */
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

/**
 * Cancels a task that is still queued, which costs nothing. A task that has started has to be paid.
 */
export async function cancelFalTask({ modelId, requestId, apiKey }: FalTask) {
  const connection = configureFal(apiKey);
  const { providerState } = await readTask(connection, modelId, requestId);
  if (providerState !== 'IN_QUEUE') throw new Failure('Fal has begun this task already');
  const path = `${pathOf(modelId, requestId)}/cancel`;
  await connection.ask(path, { method: 'PUT', failure: 'Fal cancel failed' });
}

/** The path of a request, which begins with the first two parts of its endpoint. */
const pathOf = (endpoint: string, requestId: string) =>
  `/${endpoint.split('/', 2).join('/')}/requests/${encodeURIComponent(requestId)}`;

/**
 * Reads the state of a request. A failed request has the status "COMPLETED" with an error, or
 * returns its error when the result is fetched. Other errors come from a gateway and don't end the
 * task.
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
    const { statusCode, providerError } = error as Failure;
    const failure = { errorMessage, statusCode, providerError, raw: providerError };
    return { status: 'error', providerState: 'FAILED', ...failure };
  }
  const resultUrls = extractFalResultUrls(result);
  if (!resultUrls.length) {
    throw finishedWithoutResult('Fal task completed without a result URL');
  }
  const draftId = extractFalDraftId(result);
  return { status: 'success', providerState, resultUrls, draftId, raw: { status, result } };
}
