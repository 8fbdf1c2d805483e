/*
 * Pins down which sentence a person reads for each technical error text, including texts that
 * several patterns would match. The expected sentences are written out here, so a changed wording
 * has to be changed in both places.
 */
import { expect, test } from 'vitest';
import { describeSignInError } from './describe-sign-in-error.ts';

const INCORRECT = 'That email or password is incorrect.';
const UNREACHABLE =
  'Morlavex could not reach the account service. Check your connection and try again.';
const AGAIN = 'Your sign-in could not be completed. Try again.';
const MISSING =
  'Sign-in is not available in this build. Please try again after the app has been updated.';

// The order of the patterns matters for several rows: "auth/invalid-credential" would also match
// the general pattern for "credential" and "auth", which gives only the vague sentence. The row
// with two spaces in "TIMED  OUT" checks that both case and spacing are ignored.
test.each([
  ['Firebase: Error (auth/invalid-credential).', INCORRECT],
  ['Firebase: Error (auth/wrong-password).', INCORRECT],
  ['Firebase: Error (auth/email-already-in-use).', 'An account already exists for that email.'],
  ['auth/weak-password', 'Use a stronger password with at least 6 characters.'],
  ['Firebase is not configured', MISSING],
  ['APP_BACKEND_BASE_URL is required', MISSING],
  [
    "This computer doesn't bring sign-ins back from the browser. Use your email and password.",
    "This computer doesn't bring sign-ins back from the browser. Use your email and password.",
  ],
  ['Failed to reach auth backend at https://x/auth: refused', UNREACHABLE],
  [
    "Failed to reach auth backend at https://x/auth: Check this computer's date and time.",
    "Morlavex could not reach the account service. Check this computer's date and time.",
  ],
  ['The request TIMED  OUT', UNREACHABLE],
  ['signal timeout', UNREACHABLE],
  ['Desktop authentication account does not match the signed-in account.', AGAIN],
  [
    'Account changed; discard stale response',
    'Morlavex could not finish loading your account. Try again.',
  ],
  ['', null],
  [null, null],
])('%s: %s', (text, sentence) => {
  // The stale response matches no pattern and so gets the closing sentence, while a missing text
  // gives null.
  expect(describeSignInError(text)).toBe(sentence);
});
