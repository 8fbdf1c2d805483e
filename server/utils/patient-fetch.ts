import type { Dispatcher } from 'undici';
import type { ServiceRequest } from './send-order.ts';

/**
 * The longest wait for an answer. The backend ends its own requests after 25 minutes, and the
 * result still has to be saved.
 */
export const MAX_ANSWER_MS = 20 * 60_000;
/** The size limit for an answer, which may contain pictures and clips as base64 text. */
const LARGEST_ANSWER = 256 * 1024 ** 2;
let connections: Dispatcher | undefined;

/**
 * A `fetch` for services that answer only when their work is done. Node's own gives up after five
 * minutes, which would lose a paid result, and has no size limit.
 */
export async function fetchPatiently(
  address: string,
  { upload, ...options }: ServiceRequest = {},
  largestAnswer = LARGEST_ANSWER,
) {
  const { fetch } = await import('undici');
  const { boundedResponse } = await import('./bounded-response.ts');
  const { createConnections } = await import('./connections.ts');
  connections ??= createConnections({ headersTimeout: MAX_ANSWER_MS, bodyTimeout: MAX_ANSWER_MS });
  const signal = options.signal ?? AbortSignal.timeout(MAX_ANSWER_MS);
  const dispatcher = options.dispatcher ?? connections;
  const request = { ...options, signal, dispatcher };
  const response =
    upload && options.body
      ? await (await import('./send-order.ts')).sendOrder(
          (order) => fetch(address, order),
          request,
          upload,
        )
      : await fetch(address, request);
  return boundedResponse(response, largestAnswer);
}
