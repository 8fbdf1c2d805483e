import { Response } from 'undici';
import { boundedBody } from '../../shared/services/bounded-body.ts';

/** The same response, which fails once its body is larger than the limit. */
export function boundedResponse(response: Response, largestBody: number) {
  const { body, status, statusText, headers } = response;
  if (!body) return response;
  return new Response(boundedBody(body, largestBody), { status, statusText, headers });
}
