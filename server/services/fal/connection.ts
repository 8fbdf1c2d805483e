import { createFalClient, type FalClient } from '@fal-ai/client';
import type { RequestInit } from 'undici';
import { Failure } from '../../../shared/failure.ts';
import type { OrderWatch } from '../../../shared/services/provider-status.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { askService, sendToService } from '../providers/ask-service.ts';
import { requireCredential } from '../providers/require-credential.ts';
import { extractFalErrorMessage } from './answers.ts';

/** fal's servers, each with the environment variable that can replace its address. */
const HOSTS = {
  queue: { setting: 'MORLAVEX_FAL_QUEUE_URL', url: 'https://queue.fal.run' },
  rest: { setting: 'MORLAVEX_FAL_REST_URL', url: 'https://rest.fal.ai' },
  api: { setting: 'MORLAVEX_FAL_API_URL', url: 'https://api.fal.ai' },
};

export function falAddress(host: keyof typeof HOSTS, path: string) {
  const { setting, url } = HOSTS[host];
  return withoutTrailingSlashes(process.env[setting] || url) + path;
}

interface FalRequest {
  /** The beginning of the error message, such as "Fal status failed". */
  failure: string;
  method?: string;
  body?: object;
}

export interface FalConnection {
  /**
   * Sends one request to the queue. Throws for an unsuccessful answer, with its status and body.
   */
  ask(path: string, request: FalRequest): Promise<unknown>;
  storage: FalClient['storage'];
}

export const requireFalKey = (apiKey: string | undefined) =>
  requireCredential(apiKey, 'Fal API key not configured. Add FAL_API_KEY to .env');

/** Creates the connection for one operation, with the user's key. */
export function configureFal(
  apiKey: string | undefined,
  { cancelSignal }: Pick<OrderWatch, 'cancelSignal'> = {},
): FalConnection {
  const credentials = requireFalKey(apiKey);
  const headers = { Authorization: `Key ${credentials}`, Accept: 'application/json' };
  return {
    async ask(path, { failure, ...request }) {
      const question = { apiKey: credentials, headers, ...request };
      const answer = await askService(falAddress('queue', path), question);
      const { ok, statusCode, retryAfterMs, text, json } = answer;
      // A proxy's error page says nothing about the task, and must not count as its end.
      if (ok && (json || !text)) return json ?? {};
      const fallback = `${failure}: HTTP ${ok ? 502 : statusCode}`;
      throw new Failure(extractFalErrorMessage(json, fallback), {
        statusCode: ok ? 502 : statusCode,
        providerError: json ?? {},
        retryAfterMs,
      });
    },
    storage: createFalClient({
      credentials,
      fetch: (target, init) =>
        sendToStorage(target, { ...init, signal: init?.signal ?? cancelSignal }),
    }).storage,
  };
}

/**
 * Uploads files to fal. The storage host gives each upload an address of its own, which must not
 * receive the key.
 */
const sendToStorage: typeof fetch = async (target, { mode: _, ...init } = {}) => {
  const address = String(target);
  const isOwn = address.startsWith(`${HOSTS.rest.url}/`);
  const headers = new Headers(init.headers);
  if (!isOwn) headers.delete('authorization');
  const to = isOwn ? falAddress('rest', address.slice(HOSTS.rest.url.length)) : address;
  const options = { ...init, headers: Object.fromEntries(headers) } as RequestInit;
  const { fetchPublicly } = await import('../../utils/public-fetch.ts');
  const send = isOwn ? sendToService : fetchPublicly;
  return (await send(to, options)) as unknown as Response;
};
