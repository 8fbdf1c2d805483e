import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { fetch, type RequestInit } from 'undici';
import type { BackendAddress } from '../../shared/contracts/shell.ts';
import { Failure } from '../../shared/failure.ts';
import type { GenerationStatusResponse } from '../../shared/generation-answers.ts';
import { generationCancelled } from '../../shared/services/follow-task.ts';
import {
  parseJsonOrText,
  responseErrorCode,
  responseErrorMessage,
} from '../../shared/services/http.ts';
import { ORDER_FORGOTTEN } from '../../shared/services/paid-request.ts';
import { orderIdOf } from '../../shared/variation-jobs.ts';
import { WINDOW_TOKEN_HEADER } from '../../shared/window-token.ts';
import { longRunningPool } from './long-running-pool.ts';

interface BackendRequest {
  method?: 'GET' | 'POST' | 'PATCH';
  /** Sent as JSON. */
  body?: object;
  /** The answer can take many minutes. */
  longRunning?: boolean;
  /** The request changes nothing, so it can be repeated. */
  isQuestion?: boolean;
  /** Checked before every attempt, because the person can cancel while the backend starts. */
  isCancelled?(): boolean;
}

interface GenerationPayload {
  nodeId?: string;
  workflowId?: string;
  jobId?: string;
  [field: string]: unknown;
}

const WAIT_TIMEOUT = 'DESKTOP_GENERATION_WAIT_TIMEOUT';
const ATTEMPTS = 10;
const PAUSE_MS = 500;
/** Fewer attempts for generations, because the request itself may be what crashes the backend. */
const GENERATION_ATTEMPTS = 3;

export type BackendCalls = ReturnType<typeof createBackendCalls>;

export function createBackendCalls(getBackendAddress: () => Promise<BackendAddress>) {
  const cancelled = new Set<string>();
  /** The job ids that the backend has confirmed. They must not be sent again. */
  const received = new Set<string>();

  /**
   * Sends a request to the backend, waiting for its start if necessary, and returns the parsed answer.
   */
  async function callBackend(
    path: string,
    {
      method = 'GET',
      body,
      longRunning = false,
      isQuestion = method === 'GET',
      isCancelled,
    }: BackendRequest = {},
  ): Promise<unknown> {
    const request = {
      method,
      ...(body && { body: JSON.stringify(body) }),
      ...(longRunning && { dispatcher: longRunningPool() }),
    };
    const terms = { isQuestion, isCancelled };
    const { response, answer } = await send(path, request, terms).catch((error) => {
      throw longRunning && ranOutOfTime(error) ? stoppedWaiting(error) : error;
    });
    if (response.ok) return answer;
    throw new Failure(responseErrorMessage(answer, `HTTP ${response.status}`), {
      statusCode: response.status,
      code: responseErrorCode(answer),
      payload: typeof answer === 'object' ? answer : undefined,
    });
  }

  /**
   * Sends a request, and tries again while the backend restarts. Its address can be outdated until
   * then.
   */
  async function send(
    path: string,
    request: RequestInit,
    { isQuestion, isCancelled }: Pick<BackendRequest, 'isQuestion' | 'isCancelled'>,
  ) {
    for (let attempt = 1; ; attempt += 1) {
      const { baseUrl, windowToken } = await getBackendAddress();
      if (isCancelled?.()) throw generationCancelled();
      try {
        const headers = {
          [WINDOW_TOKEN_HEADER]: windowToken,
          ...(request.body && { 'Content-Type': 'application/json' }),
        };
        const response = await fetch(`${baseUrl}${path}`, { ...request, headers });
        return { response, answer: await parseJsonOrText(response) };
      } catch (error) {
        const mayRepeat = refused(error) || (isQuestion && lostConnection(error));
        if (!mayRepeat) throw lostConnection(error) ? interrupted(error) : error;
        if (attempt === ATTEMPTS) throw unreachable(error);
        await pause(PAUSE_MS);
      }
    }
  }

  /**
   * Sends an order for a generation and returns its result. After a timeout or a lost connection the
   * backend continues the job, so this asks for its status. A job is sent again only if the backend
   * never received it.
   */
  async function callLongRunningGeneration(
    path: string,
    payload: GenerationPayload = {},
    attempt = 1,
  ): Promise<unknown> {
    // The status needs an id. Otherwise it could return an earlier result of the node.
    const body = { ...payload, jobId: payload.jobId || randomUUID() };
    const isCancelled = () => cancelled.has(body.jobId) || cancelled.has(orderIdOf(body.jobId));
    try {
      return await callBackend(path, { method: 'POST', body, longRunning: true, isCancelled });
    } catch (error) {
      const waited = error instanceof Failure && error.code === WAIT_TIMEOUT;
      if (!waited && !lostConnection(error)) throw error;
      const known = await generationStatus(body).catch(() => undefined);
      const { status, ...found }: Partial<GenerationStatusResponse> = known ?? {};
      if (status === 'success' || status === 'pending') return { status, ...found };
      if (status === 'error' && found.errorMessage) {
        throw new Failure(found.errorMessage, found.failure);
      }
      if (status === 'none' && received.has(body.jobId)) throw forgotten(error);
      if (status === 'none' && payload.workflowId) {
        if (attempt === GENERATION_ATTEMPTS) throw notTaken(error);
        return callLongRunningGeneration(path, body, attempt + 1);
      }
      throw waited ? error : stoppedWaiting(error);
    }
  }

  /** The status of a job, or of the node's latest one, from the backend. */
  async function generationStatus({ nodeId, workflowId, jobId }: GenerationPayload) {
    if (!nodeId) return undefined;
    const query = new URLSearchParams({
      ...(workflowId && { workflowId }),
      ...(jobId && { jobId }),
    });
    const path = `/api/generation-status/${encodeURIComponent(nodeId)}?${query}`;
    const answer = (await callBackend(path)) as GenerationStatusResponse;
    noteReceived(jobId, answer);
    return answer;
  }

  function noteReceived(jobId: string | undefined, answer: GenerationStatusResponse | null) {
    if (jobId && answer && answer.status !== 'none') received.add(jobId);
  }

  /** The statuses of many nodes. Null for those that the backend can't read. */
  async function generationStatuses(nodes: { nodeId: string; jobId?: string }[]) {
    const answers = (await callBackend('/api/generation-statuses', {
      method: 'POST',
      body: { nodes },
      isQuestion: true,
    })) as (GenerationStatusResponse | null)[];
    for (const [index, answer] of answers.entries()) noteReceived(nodes[index]?.jobId, answer);
    return answers;
  }

  return {
    callBackend,
    callLongRunningGeneration,
    generationStatus,
    generationStatuses,
    /** Cancels an order that still waits for the backend to start. */
    cancelUnsentGeneration: (orderId: string) => cancelled.add(orderId),
  };
}

const stoppedWaiting = (cause: unknown) =>
  new Failure(
    'Desktop stopped waiting for the local generation request. The provider job may still complete. Leave the node, or check the provider dashboard.',
    { code: WAIT_TIMEOUT, statusCode: 504, cause },
  );

const forgotten = (cause: unknown) =>
  new Failure(ORDER_FORGOTTEN, { code: 'GENERATION_FORGOTTEN', statusCode: 502, cause });

const notTaken = (cause: unknown) =>
  new Failure(
    'The local backend stopped before it took the request, so nothing was ordered. Run it again.',
    { code: 'GENERATION_NOT_TAKEN', statusCode: 503, cause },
  );

const interrupted = (cause: unknown) =>
  new Failure('The local backend stopped before it had answered. Try again.', {
    code: 'BACKEND_INTERRUPTED',
    statusCode: 503,
    cause,
  });

const unreachable = (cause: unknown) =>
  new Failure("Couldn't reach the local backend. Restart Morlavex and try again.", {
    code: 'BACKEND_UNREACHABLE',
    statusCode: 503,
    cause,
  });

const ranOutOfTime = (error: unknown) =>
  hasCode(error, 'UND_ERR_HEADERS_TIMEOUT', 'UND_ERR_BODY_TIMEOUT');
const lostConnection = (error: unknown) => hasCode(error, 'UND_ERR_SOCKET', 'ECONNRESET', 'EPIPE');
const refused = (error: unknown) => hasCode(error, 'ECONNREFUSED');

/** Whether the error or one of its causes has one of the codes. `fetch` puts them into the cause. */
function hasCode(error: unknown, ...codes: string[]): boolean {
  if (!(error instanceof Error)) return false;
  return (
    codes.includes((error as NodeJS.ErrnoException).code ?? '') || hasCode(error.cause, ...codes)
  );
}
