import type { Agent, RequestInit } from 'undici';

/** The backend ends its own requests after 25 minutes, and the result has to be saved as well. */
export const LONGEST_ANSWER_MS = 20 * 60_000;
/** Finished pictures and clips may stand in the answer itself, a third longer than they are. */
const LARGEST_ANSWER = 256 * 1024 ** 2;
let connections: Agent | undefined;

/**
 * For services that answer only when their work is done. Node's own `fetch` gives up after five
 * minutes, and what was paid for is lost; and it reads whatever comes, also without end.
 */
export async function fetchPatiently(
  address: string,
  options: RequestInit = {},
  largestAnswer = LARGEST_ANSWER,
) {
  const { Agent, fetch } = await import('undici');
  const { boundedResponse } = await import('./bounded-response.ts');
  connections ??= new Agent({ headersTimeout: LONGEST_ANSWER_MS, bodyTimeout: LONGEST_ANSWER_MS });
  const signal = options.signal ?? AbortSignal.timeout(LONGEST_ANSWER_MS);
  const dispatcher = options.dispatcher ?? connections;
  const response = await fetch(address, { ...options, signal, dispatcher });
  return boundedResponse(response, largestAnswer);
}
