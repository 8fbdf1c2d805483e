/*
 * Sends one request to the account service and gives back the parsed body or throws. A missing
 * address fails before anything is sent. A failed connection, or a refusal that came from
 * something on the way, becomes a `NETWORK_ERROR` with status 502, while a refusal by the service
 * itself keeps its status.
 */
import { Failure, messageOf } from '../../shared/failure.ts';
import { connectionAdvice } from '../../shared/failure-text.ts';
import { isObject } from '../../shared/fields.ts';
import { accountRefusal, isRefusedOnTheWay } from '../../shared/services/account-refusal.ts';
import { parseJsonOrText, responseErrorMessage } from '../../shared/services/http.ts';
import { cloudBaseUrl } from '../utils/cloud-base-url.ts';

export type GetBaseUrl = () => string | undefined;

export const resolveAuthBackendBaseUrl = (getBackendBaseUrl?: GetBaseUrl) =>
  cloudBaseUrl(getBackendBaseUrl?.());

/** Sends a request to the account service and returns the body of its answer. */
export async function callAuthBackend(
  path: string,
  request: RequestInit,
  getBackendBaseUrl?: GetBaseUrl,
): Promise<unknown> {
  const baseUrl = resolveAuthBackendBaseUrl(getBackendBaseUrl);
  if (!baseUrl) {
    throw new Failure('APP_BACKEND_BASE_URL is not configured', {
      code: 'CONFIG_ERROR',
      statusCode: 500,
    });
  }
  const target = baseUrl + path;
  const { response, body } = await exchange(target, request);
  if (response.ok) return body;
  // Has to precede the general refusal below, which would present the status as the service's own
  // decision.
  if (isRefusedOnTheWay(response.status, body)) {
    throw unreachable(target, new Error(`HTTP ${response.status}`));
  }
  // The body is attached only if it is an object, so a plain text answer leaves no `payload`.
  throw new Failure(accountRefusal(response.status, responseErrorMessage(body, '')), {
    statusCode: response.status,
    ...(isObject(body) && { payload: body }),
  });
}

async function exchange(target: string, request: RequestInit) {
  try {
    const response = await fetch(target, request);
    // Read inside the `try`, so a connection lost halfway through the body also counts as
    // unreachable.
    return { response, body: await parseJsonOrText(response) };
  } catch (cause) {
    // The service was reached, but answered with broken JSON.
    if (cause instanceof SyntaxError) throw cause;
    throw unreachable(target, cause);
  }
}

const unreachable = (target: string, cause: unknown) =>
  new Failure(
    `Failed to reach auth backend at ${target}: ${connectionAdvice(cause) ?? messageOf(cause)}`,
    { code: 'NETWORK_ERROR', statusCode: 502, cause },
  );
