import { sanitizeUntrustedErrorMessage } from '../browser-safe-error.ts';
import { Failure } from '../failure.ts';
import { type Fields, fieldsOf } from '../fields.ts';
import { boundedBody } from '../services/bounded-body.ts';
import { retryAfterOf, unlessPage } from '../services/http.ts';
import { toDataUrl } from './data-urls.ts';
import type { MediaReceiver, ReceivedMedia } from './options.ts';

export const isJson = (response: Response) =>
  Boolean(response.headers.get('content-type')?.toLowerCase().includes('application/json'));

/** The size limit for answers. They can contain whole clips as base64, which is a third larger. */
const LARGEST_ANSWER = 256 * 1024 ** 2;

const whole = ({ body }: Response) => new Response(body && boundedBody(body, LARGEST_ANSWER));

export const readBody = (response: Response): Promise<unknown> =>
  isJson(response) ? whole(response).json() : whole(response).text();

/** The JSON fields of an answer. Throws if its status isn't a success. */
export async function readFields(response: Response, fallback: string) {
  if (!response.ok) throw await refusalOf(response, fallback);
  const body = await readBody(response);
  if (typeof body !== 'string') return fieldsOf(body);
  // A proxy's page says nothing about the task, and must not count as an answer.
  throw new Failure(fallback, { statusCode: 502 });
}

/** The error message of an answer, which the gateway puts in one of two places. */
export const errorTextOf = ({ error }: Fields) =>
  [fieldsOf(error).message, error].find((text) => typeof text === 'string') as string | undefined;

/** The status of a service that has stopped waiting for the rest of a request. */
const UPLOAD_TOO_SLOW = 408;

export async function refusalOf(response: Response, fallback: string) {
  // If the connection breaks while the body is read, the status is still known.
  const body = await readBody(response).catch(() => '');
  const { status } = response;
  const reason = typeof body === 'string' ? unlessPage(body) : errorTextOf(fieldsOf(body));
  if (status === UPLOAD_TOO_SLOW) {
    return new Failure(
      'The upload took too long, so nothing was ordered. Use fewer or smaller references, or a faster connection, and try again.',
      { statusCode: status, code: 'UPLOAD_TOO_SLOW' },
    );
  }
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

/**
 * The file in an answer as a data URL. The default type is for hosts that don't know the file's type.
 */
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
  // For example the error page of a proxy.
  if (!isUnknown && !mediaType.startsWith(`${family}/`)) throw new Failure(fallback);
  return isUnknown ? defaultType : mediaType;
}
