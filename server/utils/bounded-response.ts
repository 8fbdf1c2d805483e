import { Response } from 'undici';
import { boundedBody } from '../../shared/services/bounded-body.ts';

/** The answer with a body that ends in an error instead of filling the memory. */
export function boundedResponse(response: Response, largestBody: number) {
  const { body, status, statusText, headers } = response;
  if (!body) return response;
  return new Response(boundedBody(body, largestBody), { status, statusText, headers });
}
