import type { Agent, RequestInit } from 'undici';

/** The backend ends its own requests after 25 minutes, and the result has to be saved as well. */
const LONGEST_ANSWER_MS = 20 * 60_000;
let connections: Agent | undefined;

/**
 * For services that answer only when their work is done. Node's own `fetch` gives up after five
 * minutes, and what was paid for is lost.
 */
export async function fetchPatiently(address: string, options: RequestInit = {}) {
  const { Agent, fetch } = await import('undici');
  connections ??= new Agent({ headersTimeout: LONGEST_ANSWER_MS, bodyTimeout: LONGEST_ANSWER_MS });
  const signal = options.signal ?? AbortSignal.timeout(LONGEST_ANSWER_MS);
  return fetch(address, { ...options, signal, dispatcher: connections });
}
