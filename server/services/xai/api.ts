import { Failure } from '../../../shared/failure.ts';
import { retryAfterOf } from '../../utils/http.ts';
import { fetchPatiently } from '../../utils/patient-fetch.ts';
import { type OrderWatch, paidRequest } from '../providers/paid-request.ts';
import { requireSafeAddress } from '../xai-oauth/endpoints.ts';

export const xaiAddress = (path: string) =>
  requireSafeAddress(process.env.MORLAVEX_XAI_API_URL || 'https://api.x.ai/v1') + path;

interface Question extends OrderWatch {
  apiKey: string;
  /** Begins the message of a refusal: "xAI video status". */
  label: string;
  /** Sent with POST, once: it may cost the user money. */
  body?: object;
  signal?: AbortSignal;
}

export interface XaiAnswer {
  error?: string | { message?: string };
  message?: string;
  detail?: string;
  [field: string]: unknown;
}

export const askXai = (path: string, question: Question) =>
  question.body ? paidRequest('xAI', () => ask(path, question), question) : ask(path, question);

async function ask(path: string, { apiKey, label, body, signal }: Question) {
  const response = await fetchPatiently(xaiAddress(path), {
    method: body ? 'POST' : 'GET',
    headers: {
      Accept: 'application/json',
      Authorization: `Bearer ${apiKey}`,
      ...(body && { 'Content-Type': 'application/json' }),
    },
    body: body && JSON.stringify(body),
    signal,
  });
  // An error may quote the request, and its text is shown and logged.
  const text = (await response.text()).replaceAll(apiKey, '[redacted]');
  const { ok, status: statusCode } = response;
  const answer = parse(text);
  if (ok) return answer ?? {};
  // The status tells whether a task that was accepted may still finish.
  const retryAfterMs = retryAfterOf(response);
  const fail = (reason: string) =>
    new Failure(`${label} failed: ${reason}`, { statusCode, retryAfterMs });
  if (!answer) throw fail(`HTTP ${statusCode}: ${text.slice(0, 300)}`);
  throw fail(reasonIn(answer) || answer.detail || `HTTP ${statusCode}`);
}

/** What xAI says of a failure, if anything. */
export const reasonIn = ({ error, message }: XaiAnswer) =>
  (typeof error === 'string' ? error : error?.message) || message;

/** Nothing for a text that is no JSON. */
function parse(text: string): XaiAnswer | undefined {
  if (!text) return {};
  try {
    return (JSON.parse(text) as XaiAnswer | null) ?? {};
  } catch {
    return undefined;
  }
}
