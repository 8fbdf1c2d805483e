/*
 * Checks how failures of the image tools become a code and a sentence for people. The first test
 * feeds `normalizeReveError` errors of many shapes, the second looks at the sentence about the
 * monthly allowance, and the last one at the error object that `createReveError` builds. The
 * expected sentences are written out here, so a change of wording has to be made in both places.
 */
import { expect, test } from 'vitest';
import { Failure } from './failure.ts';
import { createReveError, normalizeReveError } from './reve-errors.ts';

const expired = 'Your session has expired. Sign in again to use AI image tools.';
const unreachable = "Couldn't reach the image provider. Check your connection and try again.";
const unavailable = 'AI image tools are temporarily unavailable. Try again shortly.';
const busy = 'The image provider is receiving too many requests. Try again shortly.';
const general = "The image provider couldn't complete this operation. Try again.";
const usedUp = 'Monthly managed model allowance reached. Try again after your usage resets.';
const refused =
  'The image provider rejected this image or prompt because it may violate provider policy. Try a different image or prompt.';

// Several rows pin the order of the checks: a 401 outweighs the unknown code 'OTHER', while a
// policy rejection outweighs its status 500.
test.each<{ error: unknown; code: string; message: string }>([
  { error: { statusCode: 401, code: 'OTHER' }, code: 'REVE_AUTH_REQUIRED', message: expired },
  { error: new TypeError('fetch failed'), code: 'REVE_NETWORK_ERROR', message: unreachable },
  { error: { code: 'econnreset' }, code: 'REVE_NETWORK_ERROR', message: unreachable },
  {
    error: { payload: { statusCode: 503 } },
    code: 'REVE_TEMPORARILY_UNAVAILABLE',
    message: unavailable,
  },
  { error: { statusCode: 429 }, code: 'REVE_OPERATION_FAILED', message: busy },
  { error: { code: 'REVE_POLICY_REJECTED', statusCode: 500 }, code: '', message: refused },
  { error: { code: 'REAUTHENTICATION_REQUIRED' }, code: 'REVE_AUTH_REQUIRED', message: expired },
  {
    error: { code: 'MANAGED_PROVIDER_UNAVAILABLE' },
    code: 'REVE_TEMPORARILY_UNAVAILABLE',
    message: unavailable,
  },
  { error: new Failure('Max budget: 5'), code: 'REVE_OPERATION_FAILED', message: usedUp },
  { error: 'no words of ours', code: 'REVE_OPERATION_FAILED', message: general },
  { error: undefined, code: 'REVE_OPERATION_FAILED', message: general },
])('$error is told as "$message"', ({ error, code, message }) => {
  const told = normalizeReveError(error);
  expect(told.message).toBe(message);
  // An empty code in the table stands for the policy rejection.
  expect(told.code).toBe(code || 'REVE_POLICY_REJECTED');
});

test('a used-up allowance says how large it is and when it begins anew', () => {
  const told = (fields: object) =>
    normalizeReveError({ code: 'REVE_MONTHLY_LIMIT_REACHED', payload: fields }).message;
  // The date is written in the locale and time zone of the machine, so the pattern asks just for
  // six or more characters.
  expect(told({ limit: 25, resetAt: '2027-02-01T00:00:00Z' })).toMatch(
    /^You've used all 25 AI image operations for this month\. Your allowance resets on .{6,}\.$/,
  );
  // 'soon' is no date, so the second sentence is dropped; without a limit, 40 is named.
  expect(told({ resetAt: 'soon' })).toBe("You've used all 40 AI image operations for this month.");
});

test('the error for the page keeps what came, and says none of it', () => {
  const source = new Failure('Traceback: key sk-1', { statusCode: 500, payload: { a: 1 } });
  expect(createReveError(source, { requestId: 'use-1' })).toMatchObject({
    name: 'ReveOperationError',
    message: unavailable,
    requestId: 'use-1',
    statusCode: 500,
    technicalMessage: 'Traceback: key sk-1',
    details: { a: 1 },
  });
});
