import { setTimeout as pause } from 'node:timers/promises';
import { fetch } from 'undici';
import { Failure } from '../../shared/failure.ts';
import type { BackendAddress } from '../../shared/ipc-contracts.ts';
import { parseJsonOrText, responseErrorCode, responseErrorMessage } from '../utils/http.ts';
import { longRunningPool } from './long-running-pool.ts';

export interface BackendRequest {
  method?: 'GET' | 'POST';
  /** Sent as JSON. */
  body?: object;
  /** May take many minutes. */
  longRunning?: boolean;
  /** Reaches the managed models, rather than a provider with the user's own key. */
  managed?: boolean;
}

export interface GenerationPayload {
  nodeId?: string;
  workflowId?: string;
  [field: string]: unknown;
}

const WAIT_TIMEOUT = 'DESKTOP_GENERATION_WAIT_TIMEOUT';
const STATUS_ATTEMPTS = 10;
const STATUS_PAUSE_MS = 500;

export type BackendCalls = ReturnType<typeof createBackendCalls>;

export function createBackendCalls(getBackendAddress: () => Promise<BackendAddress>) {
  /** The backend's parsed answer. Waits for a backend that is still starting. */
  async function callBackend(
    path: string,
    { method = 'GET', body, longRunning = false, managed = false }: BackendRequest = {},
  ): Promise<unknown> {
    const { baseUrl } = await getBackendAddress();
    const { response, answer } = await send(`${baseUrl}${path}`, {
      method,
      ...(body && {
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
      }),
      ...(longRunning && { dispatcher: longRunningPool() }),
    }).catch((error) => {
      throw longRunning && ranOutOfTime(error) ? stoppedWaiting(error) : error;
    });
    if (response.ok) return answer;
    throw new Failure(responseErrorMessage(answer, `HTTP ${response.status}`), {
      statusCode: response.status,
      code: responseErrorCode(answer),
      managed,
      payload: typeof answer === 'object' ? answer : undefined,
    });
  }

  /**
   * The result of a generation. The backend's job outlives the wait and the connection, so both end
   * in a look at its status; the generation is never sent a second time.
   */
  async function callLongRunningGeneration(path: string, payload: GenerationPayload = {}) {
    try {
      return await callBackend(path, { method: 'POST', body: payload, longRunning: true });
    } catch (error) {
      const waited = error instanceof Failure && error.code === WAIT_TIMEOUT;
      if (!waited && !lostConnection(error)) throw error;
      const status = await generationStatus(payload).catch(() => undefined);
      if (status?.status === 'success' || status?.status === 'pending') return status;
      throw waited ? error : stoppedWaiting(error);
    }
  }

  /** How the node's generation stands in the backend, also in one that is just being started anew. */
  async function generationStatus({ nodeId, workflowId }: GenerationPayload) {
    if (!nodeId) return undefined;
    const query = workflowId ? `?workflowId=${encodeURIComponent(workflowId)}` : '';
    const path = `/api/generation-status/${encodeURIComponent(nodeId)}${query}`;
    for (let attempt = 1; ; attempt += 1) {
      try {
        return (await callBackend(path)) as { status?: string };
      } catch (error) {
        // The address of a backend that has just died stays valid until the shell notices.
        if (attempt === STATUS_ATTEMPTS || !(lostConnection(error) || refused(error))) throw error;
        await pause(STATUS_PAUSE_MS);
      }
    }
  }

  return { callBackend, callLongRunningGeneration, generationStatus };
}

async function send(address: string, request: Parameters<typeof fetch>[1]) {
  const response = await fetch(address, request);
  return { response, answer: await parseJsonOrText(response) };
}

const stoppedWaiting = (cause: unknown) =>
  new Failure(
    'Desktop stopped waiting for the local generation request. The provider job may still complete. Leave the node, or check the provider dashboard.',
    { code: WAIT_TIMEOUT, statusCode: 504, cause },
  );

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
