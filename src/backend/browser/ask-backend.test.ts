/*
 * Feeds parseBackendResponse failed answers of several shapes, from JSON and HTML to plain text
 * and nothing, and checks the error that it throws for each.
 */
import { expect, test } from 'vitest';
import { POLICY_SENTENCE } from '../../../shared/reve-errors.ts';
import { parseBackendResponse } from './ask-backend.ts';

const FALLBACK = 'Failed to load workflow';

// The status is 500 unless a row sets one, and only the listed fields are compared. In the policy
// row, the matched wording replaces both the message and the code 'other' that the body brings. A
// traceback is cut off after 'Too long', and a code nested in providerError is still found.
test.each<{ body: string; status?: number; failure: object }>([
  { body: '', failure: { message: FALLBACK, statusCode: 500 } },
  {
    body: JSON.stringify({ error: 'Too long\nTraceback (most recent call last):\n  File "x"' }),
    failure: { message: 'Too long', statusCode: 500 },
  },
  {
    body: JSON.stringify({ error: { message: 'Busy' }, providerError: { error: { code: 'B' } } }),
    status: 429,
    failure: { message: 'Busy', code: 'B', statusCode: 429 },
  },
  {
    body: JSON.stringify({ error: 'CONTENT VIOLATION DETECTED', code: 'other' }),
    failure: { message: POLICY_SENTENCE, code: 'REVE_POLICY_REJECTED' },
  },
  {
    body: '<!DOCTYPE html><html><title>Error</title><pre>Cannot GET /api/x</pre></html>',
    failure: { message: 'Cannot GET /api/x' },
  },
  {
    body: '<html><body>Away</body></html>',
    status: 404,
    failure: {
      message: 'Link download is unavailable because the local backend needs a restart.',
    },
  },
  { body: 'Bad gateway', status: 502, failure: { message: 'Bad gateway', statusCode: 502 } },
])('$status $body tells why', async ({ body, status = 500, failure }) => {
  const answer = parseBackendResponse(new Response(body, { status }), FALLBACK);
  await expect(answer).rejects.toMatchObject(failure);
});
