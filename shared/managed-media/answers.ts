import { sanitizeUntrustedErrorMessage } from '../browser-safe-error.ts';
import { Failure } from '../failure.ts';
import { type Fields, fieldsOf } from '../fields.ts';
import { boundedBody } from '../services/bounded-body.ts';
import { retryAfterOf } from '../services/http.ts';
import { toDataUrl } from './data-urls.ts';
import type { MediaReceiver, ReceivedMedia } from './options.ts';

export const isJson = (response: Response) =>
  Boolean(response.headers.get('content-type')?.toLowerCase().includes('application/json'));

/** Finished pictures and clips may stand in the answer itself, a third longer than they are. */
const LARGEST_ANSWER = 256 * 1024 ** 2;

const whole = ({ body }: Response) => new Response(body && boundedBody(body, LARGEST_ANSWER));

export const readBody = (response: Response): Promise<unknown> =>
  isJson(response) ? whole(response).json() : whole(response).text();

/** The answer's JSON fields; an answer that is no success throws. */
export async function readFields(response: Response, fallback: string) {
  if (!response.ok) throw await refusalOf(response, fallback);
  return fieldsOf(await readBody(response));
}

/** The error text of an answer, wherever the gateway put it. */
export const errorTextOf = ({ error }: Fields) =>
  [fieldsOf(error).message, error].find((text) => typeof text === 'string') as string | undefined;

export async function refusalOf(response: Response, fallback: string) {
  // An answer that broke off still has its status.
  const body = await readBody(response).catch(() => '');
  const { status } = response;
  const reason = typeof body === 'string' ? body : errorTextOf(fieldsOf(body));
  const retryAfterMs = retryAfterOf(response);
  return new Failure(
    sanitizeUntrustedErrorMessage(reason, { statusCode: status || 500, fallback }),
    {
      statusCode: status,
      code: status === 429 ? 'MANAGED_MEDIA_RATE_LIMITED' : 'MANAGED_MEDIA_REQUEST_FAILED',
      ...(retryAfterMs > 0 && { retryAfterMs }),
    },
  );
}

const DEFAULT_TYPES = { image: 'image/png', video: 'video/mp4' };

/** The answer's file. File hosts often don't know what they keep. */
export async function readMedia(
  response: Response,
  family: 'image' | 'video',
  fallback: string,
  defaultType = DEFAULT_TYPES[family],
) {
  const mediaType = await typeOfMedia(response, family, fallback, defaultType);
  return toDataUrl(new Uint8Array(await whole(response).arrayBuffer()), mediaType);
}

export async function receiveClip(
  response: Response,
  { receiveFile }: MediaReceiver,
  fallback: string,
  defaultType?: string,
): Promise<ReceivedMedia> {
  if (!receiveFile || !response.body) return readMedia(response, 'video', fallback, defaultType);
  const mediaType = await typeOfMedia(response, 'video', fallback, defaultType);
  return { path: await receiveFile(response.body), mediaType };
}

async function typeOfMedia(
  response: Response,
  family: 'image' | 'video',
  fallback: string,
  defaultType = DEFAULT_TYPES[family],
) {
  if (!response.ok) throw await refusalOf(response, fallback);
  const [type = ''] = (response.headers.get('content-type') ?? '').split(';');
  const mediaType = type.trim().toLowerCase();
  const isUnknown = !mediaType || /^(application|binary)\/octet-stream$/.test(mediaType);
  // Such as the page of a proxy that could not reach the host.
  if (!isUnknown && !mediaType.startsWith(`${family}/`)) throw new Failure(fallback);
  return isUnknown ? defaultType : mediaType;
}
