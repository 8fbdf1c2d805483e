import { Failure } from '../../../shared/failure.ts';
import { asObject, type Fields, fieldsOf, lookUp, textOf } from '../../../shared/fields.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { askService } from '../providers/ask-service.ts';

/** Whether the service's address is set. It has no default, since Pika hasn't published one. */
export const isPikaConfigured = () => Boolean(process.env.MORLAVEX_PIKA_API_URL);

const pikaAddress = () =>
  `${withoutTrailingSlashes(process.env.MORLAVEX_PIKA_API_URL ?? '')}/v1/media`;

export const keyHeaders = (apiKey: string) => ({ 'X-API-Key': apiKey });

/** Whether an address belongs to the service itself, which may receive the key. */
export const isPikaAddress = (address: string) =>
  URL.parse(address)?.origin === URL.parse(pikaAddress())?.origin;

interface Request {
  apiKey: string;
  signal?: AbortSignal;
  /** The request's body. With one, the request is a POST. */
  body?: object;
  headers?: Record<string, string>;
}

export const sendToPika = (path: string, { apiKey, body, headers, signal }: Request) =>
  askService(pikaAddress() + path, {
    apiKey,
    body,
    signal,
    headers: { ...headers, ...keyHeaders(apiKey) },
  });

interface Question extends Request {
  /** The beginning of the error message, such as "Pika job status". */
  label: string;
}

export async function askPika(path: string, { label, ...request }: Question): Promise<Fields> {
  const { ok, statusCode: status, retryAfterMs, json } = await sendToPika(path, request);
  const answer = asObject(json);
  if (!answer) {
    const statusCode = status >= 400 ? status : 502;
    const message = `${label} returned invalid JSON (HTTP ${status}).`;
    throw new Failure(message, { statusCode, retryAfterMs });
  }
  // The state of a failed job is a valid answer, even if its HTTP status is an error.
  if (ok || (textOf(answer.id) && answer.status === 'failed')) return answer;
  const failure = mapPikaFailure(answer, `${label} failed: HTTP ${status}`, status);
  throw Object.assign(failure, { retryAfterMs });
}

const TIMED_OUT: [number, string] = [504, 'Pika timed out while generating. Try again.'];
const FAILURES: Record<string, [statusCode: number, message: string]> = {
  invalid_input: [
    400,
    'Pika rejected this request. Check the prompt, duration, resolution, and connected references.',
  ],
  content_moderation: [
    400,
    'Pika blocked this request for content policy reasons. Change the prompt or references and try again.',
  ],
  insufficient_balance: [402, 'Pika account balance is too low for this generation.'],
  membership_required: [403, 'This Pika model requires an upgraded Pika account.'],
  rate_limited: [429, 'Pika rate limit reached. Try again shortly.'],
  cycle_limit_exceeded: [
    429,
    'Pika cycle limit reached. Try again after the current billing cycle resets.',
  ],
  provider_timeout: TIMED_OUT,
  timed_out: TIMED_OUT,
  provider_unavailable: [502, 'Pika is temporarily unavailable. Try again shortly.'],
  admission_suspended: [502, 'Pika is not accepting new jobs right now. Try again shortly.'],
  provider_error: [
    502,
    'Pika could not generate this video. Try again, or switch to Fal, Kie, or Runware.',
  ],
  internal: [502, 'Pika had an internal error. Try again shortly.'],
};
const LONGEST_REASON = 220;

/** Turns Pika's error into a message for people. */
export function mapPikaFailure(answer: Fields, fallback: string, statusCode = 502) {
  const said = asObject(answer.error) ?? answer;
  const code = textOf(said.code).toLowerCase();
  const reason = textOf(said.message);
  const [status, message] = lookUp(FAILURES, code) ?? [
    Number.isInteger(answer.status) ? Number(answer.status) : statusCode,
    reason && reason.length <= LONGEST_REASON ? reason : fallback,
  ];
  return new Failure(message, {
    statusCode: status,
    providerError: answer.error ?? answer,
    ...(code && { code }),
  });
}

/** Whether Pika takes no orders at all, which it says with the status of a failed server. */
export const isPikaRefusal = ({ code }: Failure) => code === 'admission_suspended';

export const urlOf = (value: unknown) => textOf(fieldsOf(value).url);
