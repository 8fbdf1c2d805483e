import { POLICY_SENTENCE, REVE_ERROR_CODES } from '../reve-errors.ts';

interface AnswerBody {
  headers: { get(name: string): string | null };
  json(): Promise<unknown>;
  text(): Promise<string>;
}

/** The body of an answer, parsed when its type is JSON, else as text. */
export const parseJsonOrText = (response: AnswerBody): Promise<unknown> =>
  response.headers.get('content-type')?.toLowerCase().includes('application/json')
    ? response.json()
    : response.text();

/** The pause that the headers ask for, in milliseconds; 0 when they don't. */
export function retryAfterOf({ headers }: Pick<AnswerBody, 'headers'>) {
  const exactMs = Number(headers.get('retry-after-ms'));
  if (exactMs > 0) return exactMs;
  const asked = headers.get('retry-after') ?? '';
  const seconds = Number(asked || Number.NaN);
  const ms = Number.isNaN(seconds) ? Date.parse(asked) - Date.now() : seconds * 1000;
  return Number.isNaN(ms) ? 0 : Math.max(ms, 0);
}

/** The text, unless it is a web page, such as that of a proxy whose service is away. */
export const unlessPage = (text: string) => (/^\s*</.test(text) ? '' : text.trim());

const policyPhrase = /content violation detected|violated provider policy/i;
const refusedByPolicy = new RegExp(`${policyPhrase.source}|ContentPolicyViolation`, 'i');

/** The reason that a failed answer gives, or the fallback. */
export function responseErrorMessage(body: unknown, fallback: string) {
  if (typeof body === 'string') return unlessPage(body) || fallback;
  const message = errorText(body);
  if (policyPhrase.test(message)) return POLICY_SENTENCE;
  const [reason = ''] = message.split('\nTraceback (most recent call last):', 1);
  return reason.trim() || fallback;
}

export function responseErrorCode(body: unknown) {
  const code = fieldOf(body, 'code');
  if (typeof code === 'string' && code.trim()) return code.trim();
  return refusedByPolicy.test(errorText(body)) ? REVE_ERROR_CODES.POLICY_REJECTED : undefined;
}

function errorText(body: unknown) {
  const error = fieldOf(body, 'error');
  const text = typeof error === 'string' ? error : fieldOf(error, 'message');
  return typeof text === 'string' ? text : '';
}

const fieldOf = (value: unknown, name: string): unknown =>
  value && typeof value === 'object' ? (value as Record<string, unknown>)[name] : undefined;
