import { createFalClient, type FalClient } from '@fal-ai/client';
import { withoutTrailingSlashes } from '../../utils/cloud-base-url.ts';
import { requireCredential } from '../require-credential.ts';

const LONGEST_ANSWER_MS = 60_000;

/** fal's own hosts, and the settings that put another server in their place. */
const HOSTS = {
  queue: { setting: 'MORLAVEX_FAL_QUEUE_URL', url: 'https://queue.fal.run' },
  rest: { setting: 'MORLAVEX_FAL_REST_URL', url: 'https://rest.fal.ai' },
  api: { setting: 'MORLAVEX_FAL_API_URL', url: 'https://api.fal.ai' },
};

export function falAddress(host: keyof typeof HOSTS, path: string) {
  const { setting, url } = HOSTS[host];
  return withoutTrailingSlashes(process.env[setting] || url) + path;
}

export interface FalConnection {
  /** For all but submissions, which it would repeat. */
  client: FalClient;
  headers: Record<string, string>;
  /** Ends every request of the operation, also those that the client sends. */
  deadline: AbortSignal;
}

export const requireFalKey = (apiKey: string | undefined) =>
  requireCredential(apiKey, 'Fal API key not configured. Add FAL_API_KEY to .env');

/** A connection serves one operation: its key, and the time that it may take. */
export function configureFal(apiKey: string | undefined, timeoutMs: number): FalConnection {
  const credentials = requireFalKey(apiKey);
  const deadline = AbortSignal.timeout(timeoutMs);
  const client = createFalClient({
    credentials,
    fetch: async (target, init) => {
      const address = String(target);
      for (const [host, { url }] of Object.entries(HOSTS)) {
        if (!address.startsWith(`${url}/`)) continue;
        const path = address.slice(url.length);
        // A question that nobody answers must not use up the time of the whole operation.
        const isQuestion = (init?.method ?? 'GET').toUpperCase() === 'GET';
        const signal = isQuestion
          ? AbortSignal.any([deadline, AbortSignal.timeout(LONGEST_ANSWER_MS)])
          : deadline;
        const answer = await fetch(falAddress(host as keyof typeof HOSTS, path), {
          ...init,
          signal,
        });
        // The page of a proxy says nothing about a task, and must not pass for its end.
        const isWebPage = answer.ok && answer.headers.get('content-type')?.includes('text/html');
        return isWebPage ? new Response(null, { status: 502 }) : answer;
      }
      // The file host takes uploads under addresses of their own, without the key.
      const headers = new Headers(init?.headers);
      headers.delete('authorization');
      return fetch(address, { ...init, headers, signal: deadline });
    },
  });
  return { client, headers: { Authorization: `Key ${credentials}` }, deadline };
}
