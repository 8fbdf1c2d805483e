import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { fetch, type RequestInit } from 'undici';
import type { BackendAddress } from '../../shared/contracts/shell.ts';
import { Failure } from '../../shared/failure.ts';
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

export interface BackendRequest {
  method?: 'GET' | 'POST' | 'PATCH';
  /** Sent as JSON. */
  body?: object;
  /** May take many minutes. */
  longRunning?: boolean;
  /** Asked each time before it is sent: the backend may take a while to start. */
  isGivenUp?(): boolean;
}

export interface GenerationPayload {
  nodeId?: string;
  workflowId?: string;
  jobId?: string;
  [field: string]: unknown;
}

const WAIT_TIMEOUT = 'DESKTOP_GENERATION_WAIT_TIMEOUT';
const ATTEMPTS = 10;
const PAUSE_MS = 500;
/** The request itself may be what ends the backend. */
const GENERATION_ATTEMPTS = 3;

export type BackendCalls = ReturnType<typeof createBackendCalls>;

export function createBackendCalls(getBackendAddress: () => Promise<BackendAddress>) {
  const givenUp = new Set<string>();
  /** The orders that the backend had on record. */
  const received = new Set<string>();

  /** The backend's parsed answer. Waits for a backend that is still starting. */
  async function callBackend(
    path: string,
    { method = 'GET', body, longRunning = false, isGivenUp }: BackendRequest = {},
  ): Promise<unknown> {
    const request = {
      method,
      ...(body && { body: JSON.stringify(body) }),
      ...(longRunning && { dispatcher: longRunningPool() }),
    };
    const { response, answer } = await send(path, request, isGivenUp).catch((error) => {
      throw longRunning && ranOutOfTime(error) ? stoppedWaiting(error) : error;
    });
    if (response.ok) return answer;
    throw new Failure(responseErrorMessage(answer, `HTTP ${response.status}`), {
      statusCode: response.status,
      code: responseErrorCode(answer),
      payload: typeof answer === 'object' ? answer : undefined,
    });
  }

  /** The address of a backend that has just died stays valid until the shell notices. */
  async function send(path: string, request: RequestInit, isGivenUp?: () => boolean) {
    for (let attempt = 1; ; attempt += 1) {
      const { baseUrl, windowToken } = await getBackendAddress();
      if (isGivenUp?.()) throw generationCancelled();
      try {
        const headers = {
          [WINDOW_TOKEN_HEADER]: windowToken,
          ...(request.body && { 'Content-Type': 'application/json' }),
        };
        const response = await fetch(`${baseUrl}${path}`, { ...request, headers });
        return { response, answer: await parseJsonOrText(response) };
      } catch (error) {
        const mayRepeat = refused(error) || (request.method === 'GET' && lostConnection(error));
        if (!mayRepeat) throw lostConnection(error) ? interrupted(error) : error;
        if (attempt === ATTEMPTS) throw unreachable(error);
        await pause(PAUSE_MS);
      }
    }
  }

  /**
   * The result of a generation. The backend's job outlives the wait and the connection, so both end
   * in a look at its status. Only a job that no backend has ever heard of is sent again.
   */
  async function callLongRunningGeneration(
    path: string,
    payload: GenerationPayload = {},
    attempt = 1,
  ): Promise<unknown> {
    // Without an id, an earlier result of the node could pass for the one that is asked for.
    const body = { ...payload, jobId: payload.jobId || randomUUID() };
    const isGivenUp = () => givenUp.has(body.jobId) || givenUp.has(orderIdOf(body.jobId));
    try {
      return await callBackend(path, { method: 'POST', body, longRunning: true, isGivenUp });
    } catch (error) {
      const waited = error instanceof Failure && error.code === WAIT_TIMEOUT;
      if (!waited && !lostConnection(error)) throw error;
      const { status, ...found } = (await generationStatus(body).catch(() => undefined)) ?? {};
      if (status === 'success' || status === 'pending') return { status, ...found };
      if (status === 'error' && found.errorMessage) throw new Failure(found.errorMessage);
      if (status === 'none' && received.has(body.jobId)) throw forgotten(error);
      if (status === 'none' && payload.workflowId) {
        if (attempt === GENERATION_ATTEMPTS) throw notTaken(error);
        return callLongRunningGeneration(path, body, attempt + 1);
      }
      throw waited ? error : stoppedWaiting(error);
    }
  }

  /**
   * How the node's latest generation stands in the backend, or the one of the given job; also in a
   * backend that is just being started anew.
   */
  async function generationStatus({ nodeId, workflowId, jobId }: GenerationPayload) {
    if (!nodeId) return undefined;
    const query = new URLSearchParams({
      ...(workflowId && { workflowId }),
      ...(jobId && { jobId }),
    });
    const path = `/api/generation-status/${encodeURIComponent(nodeId)}?${query}`;
    const answer = (await callBackend(path)) as { status?: string; errorMessage?: string };
    if (jobId && answer.status !== 'none') received.add(jobId);
    return answer;
  }

  return {
    callBackend,
    callLongRunningGeneration,
    generationStatus,
    /** Keeps an order here that still waits for the backend. */
    recallGeneration: (orderId: string) => givenUp.add(orderId),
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

/** `fetch` tells the reason of a failed connection only as the cause of its error. */
function hasCode(error: unknown, ...codes: string[]): boolean {
  if (!(error instanceof Error)) return false;
  return (
    codes.includes((error as NodeJS.ErrnoException).code ?? '') || hasCode(error.cause, ...codes)
  );
}
