/**
 * Turns the answers of services into values, and failed ones into a reason and a code. A body is
 * parsed by its content type first; the two functions for errors then work on the parsed value and
 * share the lookup of its error text and the policy phrases.
 */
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

const policyPhrase = /content violation detected|violated provider policy/i;
const POLICY_SENTENCE =
  'The image provider rejected this image or prompt because it may violate provider policy. Try a different image or prompt.';

/** What a failed answer says about its reason. */
export function responseErrorMessage(body: unknown, fallback: string) {
  // Plain text returns before the policy check, so only a parsed object can yield the policy
  // sentence.
  if (typeof body === 'string') return body.trim() || fallback;
  const message = errorText(body);
  if (policyPhrase.test(message)) return POLICY_SENTENCE;
  // The limit of 1 keeps just the part before a Python traceback.
  const [reason = ''] = message.split('\nTraceback (most recent call last):', 1);
  return reason.trim() || fallback;
}

export function responseErrorCode(body: unknown) {
  // A code of blanks counts as none, and the policy check decides.
  const code = fieldOf(body, 'code');
  if (typeof code === 'string' && code.trim()) return code.trim();
  return policyPhrase.test(errorText(body)) ? 'REVE_POLICY_REJECTED' : undefined;
}

function errorText(body: unknown) {
  const error = fieldOf(body, 'error');
  const text = typeof error === 'string' ? error : fieldOf(error, 'message');
  return typeof text === 'string' ? text : '';
}

const fieldOf = (value: unknown, name: string): unknown =>
  value && typeof value === 'object' ? (value as Record<string, unknown>)[name] : undefined;
