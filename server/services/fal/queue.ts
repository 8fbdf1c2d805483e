import { Failure } from '../../../shared/failure.ts';
import { paidRequest } from '../paid-request.ts';
import type { OnProviderStatus, ProviderTaskRecord } from '../provider-adapter.ts';
import {
  createFalTerminalError,
  extractFalDownstreamFailure,
  extractFalDraftId,
  extractFalErrorMessage,
  extractFalResultFailure,
  extractFalResultUrls,
  falErrorBody,
} from './answers.ts';
import { configureFal, type FalConnection, falAddress } from './connection.ts';
import type { FalModelCall } from './model-call.ts';

const POLL_INTERVAL_MS = 1000;
const READ_TIMEOUT_MS = 60_000;

export interface FalResult {
  resultUrls: string[];
  /** The first of them. */
  videoUrl: string;
  draftId?: string;
  taskId: string;
  /** The endpoint: a task can only be asked for together with it. */
  providerTaskKind: string;
}

const stateOf = ({ status }: { status?: unknown }) =>
  String(status ?? '')
    .trim()
    .toUpperCase() || 'RUNNING';

/**
 * Sends the one request that costs money. It doesn't go through fal's client, which would send it
 * again when no answer comes.
 */
const submit = ({ endpoint, input }: FalModelCall, { headers, deadline }: FalConnection) =>
  paidRequest('Fal', async () => {
    const response = await fetch(falAddress('queue', `/${endpoint}`), {
      method: 'POST',
      headers: { ...headers, Accept: 'application/json', 'Content-Type': 'application/json' },
      body: JSON.stringify(input),
      signal: deadline,
    });
    const answer = parse(await response.text());
    if (!response.ok) {
      const { status: statusCode } = response;
      const fallback = `Fal queue submit failed: HTTP ${statusCode}`;
      const message = extractFalErrorMessage(answer, fallback);
      throw new Failure(message, { statusCode, providerError: answer });
    }
    const id = requestIdOf(answer);
    if (id) return id;
    throw new Failure(`Fal ${endpoint} accepted the request without returning a request id`);
  });

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

function requestIdOf(answer: unknown) {
  if (typeof answer === 'string') return answer;
  const { requestId, request_id, id } = (answer ?? {}) as Record<string, unknown>;
  return String(requestId || request_id || id || '');
}

/** Submits a request and follows it to its result. */
export async function subscribeFal(
  call: FalModelCall,
  connection: FalConnection,
  onStatus?: OnProviderStatus,
): Promise<FalResult> {
  const { queue } = connection.client;
  const { endpoint } = call;
  const requestId = await submit(call, connection);
  const report = (phase: string, providerState: string, detail: string) =>
    onStatus?.({
      ...{ phase, providerState, detail, label: 'Waiting on Fal' },
      ...{ providerTaskId: requestId, providerTaskKind: endpoint },
    });
  report('running', 'IN_QUEUE', 'Fal task accepted by provider');

  const failWith = (explain: typeof extractFalDownstreamFailure) => (error: unknown) => {
    if (connection.deadline.aborted) {
      throw new Failure('Waiting for Fal timed out', { cause: error });
    }
    const reason = explain(error);
    throw reason ? createFalTerminalError(error, reason) : error;
  };

  let reported: string | undefined;
  // The client's own `timeout` would cancel the request, which is paid for.
  const finished = queue.subscribeToStatus(endpoint, {
    ...{ requestId, logs: true, pollInterval: POLL_INTERVAL_MS },
    onQueueUpdate: (update) => {
      const state = stateOf(update);
      // It asks every second, and each report is written to the disk.
      if (state === reported) return;
      reported = state;
      const detail = state === 'IN_QUEUE' ? 'Fal task is queued' : 'Fal task is running';
      report('running', state, detail);
    },
  });
  await finished.catch(failWith(extractFalDownstreamFailure));
  const result = await queue
    .result(endpoint, { requestId })
    .catch(failWith(extractFalResultFailure));
  const resultUrls = extractFalResultUrls(result);
  const [videoUrl] = resultUrls;
  if (!videoUrl) throw new Failure(`Fal ${endpoint} completed without a result URL`);
  report('downloading', 'COMPLETED', 'Fal task finished. Fetching result');
  const draftId = extractFalDraftId(result);
  return { resultUrls, videoUrl, draftId, taskId: requestId, providerTaskKind: endpoint };
}

/** What became of a request that an earlier call submitted. */
export async function getFalTaskRecord({
  modelId: endpoint,
  requestId,
  apiKey,
}: {
  /** The endpoint that took the request. */
  modelId: string;
  requestId: string;
  apiKey: string;
}): Promise<ProviderTaskRecord> {
  if (!endpoint || !requestId) {
    throw new Failure('Fal task recovery requires modelId and requestId');
  }
  const { queue } = configureFal(apiKey, READ_TIMEOUT_MS).client;
  const failed = (error: unknown, reason: string | undefined): ProviderTaskRecord => {
    if (!reason) throw error;
    const raw = falErrorBody(error);
    return { status: 'error', providerState: 'FAILED', errorMessage: reason, raw };
  };

  let status: { status?: unknown; error?: unknown; message?: unknown };
  try {
    status = await queue.status(endpoint, { requestId, logs: true });
  } catch (error) {
    return failed(error, extractFalDownstreamFailure(error));
  }
  const providerState = stateOf(status);
  if (['FAILED', 'ERROR', 'CANCELED', 'CANCELLED'].includes(providerState)) {
    const errorMessage = String(status.error || status.message || 'Fal task failed');
    return { status: 'error', providerState, errorMessage, raw: status };
  }
  if (!['COMPLETED', 'SUCCESS', 'SUCCEEDED'].includes(providerState)) {
    return { status: 'pending', providerState, raw: status };
  }

  let result: unknown;
  try {
    result = await queue.result(endpoint, { requestId });
  } catch (error) {
    return failed(error, extractFalResultFailure(error));
  }
  const resultUrls = extractFalResultUrls(result);
  if (!resultUrls.length) throw new Failure('Fal task completed without a result URL');
  const draftId = extractFalDraftId(result);
  return { status: 'success', providerState, resultUrls, draftId, raw: { status, result } };
}
