import { Failure } from '../../../shared/failure.ts';
import { asObject, type Fields, fieldsOf, filledTextOf } from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { POLICY_SENTENCE, REVE_ERROR_CODES } from '../../../shared/reve-errors.ts';
import { fetchBesidePage } from './fetch-beside-page.ts';

interface Question {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Sent as JSON. */
  body?: object;
  headers?: Record<string, string>;
  /** The error message for failures without one. */
  fallback: string;
}

/** Sends a request to the backend that has served the page. */
export async function askBackend<Answer>(
  path: string,
  { method, body, headers, fallback }: Question,
): Promise<Answer> {
  const answer = await fetchBesidePage(path, {
    method: method ?? (body ? 'POST' : 'GET'),
    headers: { ...(body && { 'Content-Type': 'application/json' }), ...headers },
    body: body && JSON.stringify(body),
  });
  return parseBackendResponse<Answer>(answer, fallback);
}

const POLICY = /content violation detected|violated provider policy/i;

/** Returns the parsed body of a successful answer. Any other answer is thrown as an error for people. */
export async function parseBackendResponse<Answer>(
  answer: Response,
  fallback: string,
): Promise<Answer> {
  if (answer.ok) return answer.json();
  const text = await answer.text().catch(() => '');
  const payload = asObject(parseJson(text));
  const { providerError, code, resetAt, limit } = fieldsOf(payload);
  const message = (payload ? reasonOf(payload) || text : wordsOf(text, answer.status)) || fallback;
  const isRefusedPicture = POLICY.test(message);
  throw new Failure(isRefusedPicture ? POLICY_SENTENCE : message, {
    statusCode: answer.status,
    payload,
    providerError,
    code: isRefusedPicture
      ? REVE_ERROR_CODES.POLICY_REJECTED
      : (filledTextOf(code) ??
        filledTextOf(fieldsOf(providerError).code) ??
        filledTextOf(fieldsOf(fieldsOf(providerError).error).code)),
    ...(typeof resetAt === 'string' && { resetAt }),
    ...(typeof limit === 'number' && { limit }),
  });
}

function reasonOf({ error }: Fields) {
  const reason = filledTextOf(error) ?? filledTextOf(fieldsOf(error).message) ?? '';
  return reason.split('\nTraceback (most recent call last):', 1)[0]?.trim();
}

/** The error message of an answer that isn't JSON. In an HTML page, it is in the title or in `<pre>`. */
function wordsOf(text: string, status: number) {
  if (!/<!doctype html|<html/i.test(text)) return text;
  const [, words = ''] = /<pre[^>]*>([^<]+)/i.exec(text) ?? /<title[^>]*>([^<]+)/i.exec(text) ?? [];
  if (words.trim()) return words.trim();
  return status === 404
    ? 'Link download is unavailable because the local backend needs a restart.'
    : '';
}
