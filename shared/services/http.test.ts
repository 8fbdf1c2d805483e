/*
 * Checks which message and code a failed answer yields, and when a body is parsed.
 */
import { expect, test } from 'vitest';
import { parseJsonOrText, responseErrorCode, responseErrorMessage } from './http.ts';

const POLICY =
  'The image provider rejected this image or prompt because it may violate provider policy. Try a different image or prompt.';

// A third entry is the expected code, and rows without one expect undefined. A blank code counts
// as none, so the policy words in the message decide.
test.each([
  [' No such page ', 'No such page'],
  ['', 'HTTP 500'],
  [null, 'HTTP 500'],
  [{ error: 'No' }, 'No'],
  [{ error: { message: 'No' } }, 'No'],
  [{ error: { message: '' } }, 'HTTP 500'],
  [{ error: 'No\nTraceback (most recent call last):\n  File "a.py"' }, 'No'],
  [{ error: 'Content Violation Detected', code: ' OWN ' }, POLICY, 'OWN'],
  [
    { error: { message: 'It violated provider policy' }, code: ' ' },
    POLICY,
    'REVE_POLICY_REJECTED',
  ],
])('the answer %j fails with %j', (body, message, code?: string) => {
  expect(responseErrorMessage(body, 'HTTP 500')).toBe(message);
  expect(responseErrorCode(body)).toBe(code);
});

// A Response built from a string is typed text/plain, so the same JSON stays text.
test('an answer is parsed only when it says it is JSON', async () => {
  expect(await parseJsonOrText(Response.json({ a: 1 }))).toEqual({ a: 1 });
  expect(await parseJsonOrText(new Response('{"a":1}'))).toBe('{"a":1}');
});
