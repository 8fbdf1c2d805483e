import { POLICY_SENTENCE, REVE_ERROR_CODES } from '../reve-errors.ts';

interface AnswerBody {
  headers: { get(name: string): string | null };
  json(): Promise<unknown>;
  text(): Promise<string>;
}

/** The parsed body of an answer that says it is JSON, else its text. */
export const parseJsonOrText = (response: AnswerBody): Promise<unknown> =>
  response.headers.get('content-type')?.toLowerCase().includes('application/json')
    ? response.json()
    : response.text();

/** How long the answer asks to wait, in milliseconds; 0 when it doesn't. */
export function retryAfterOf({ headers }: Pick<AnswerBody, 'headers'>) {
  const asked = headers.get('retry-after') ?? '';
  const seconds = Number(asked || Number.NaN);
  const ms = Number.isNaN(seconds) ? Date.parse(asked) - Date.now() : seconds * 1000;
  return Number.isNaN(ms) ? 0 : Math.max(ms, 0);
}

const policyPhrase = /content violation detected|violated provider policy/i;

/** What a failed answer says about its reason. */
export function responseErrorMessage(body: unknown, fallback: string) {
  if (typeof body === 'string') return body.trim() || fallback;
  const message = errorText(body);
  if (policyPhrase.test(message)) return POLICY_SENTENCE;
  const [reason = ''] = message.split('\nTraceback (most recent call last):', 1);
  return reason.trim() || fallback;
}

export function responseErrorCode(body: unknown) {
  const code = fieldOf(body, 'code');
  if (typeof code === 'string' && code.trim()) return code.trim();
  return policyPhrase.test(errorText(body)) ? REVE_ERROR_CODES.POLICY_REJECTED : undefined;
}

function errorText(body: unknown) {
  const error = fieldOf(body, 'error');
  const text = typeof error === 'string' ? error : fieldOf(error, 'message');
  return typeof text === 'string' ? text : '';
}

const fieldOf = (value: unknown, name: string): unknown =>
  value && typeof value === 'object' ? (value as Record<string, unknown>)[name] : undefined;
