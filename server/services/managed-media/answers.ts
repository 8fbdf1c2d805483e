import { sanitizeUntrustedErrorMessage } from '../../../shared/browser-safe-error.ts';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import { toDataUrl } from './data-urls.ts';

export const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

export const isJson = (response: Response) =>
  Boolean(response.headers.get('content-type')?.toLowerCase().includes('application/json'));

export const readBody = (response: Response): Promise<unknown> =>
  isJson(response) ? response.json() : response.text();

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

/** Milliseconds, or 0 when the answer asks for no pause. */
export function retryAfterOf({ headers }: Response) {
  const seconds = Number(headers.get('retry-after'));
  return Number.isFinite(seconds) && seconds > 0 ? seconds * 1000 : 0;
}

const DEFAULT_TYPES = { image: 'image/png', video: 'video/mp4' };

/** The answer's file as a data URL. File hosts often don't know what they keep. */
export async function readMedia(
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
  const bytes = new Uint8Array(await response.arrayBuffer());
  return toDataUrl(bytes, isUnknown ? defaultType : mediaType);
}
