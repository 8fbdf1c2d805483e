/*
 * Translates technical error texts from signing in and loading the account into sentences for the
 * person. Advice found in the text comes first, then the ordered patterns, then a general
 * sentence.
 */
import { connectionAdviceIn } from '../../../shared/failure-text.ts';
import { GOOGLE_NEEDS_APPLICATION } from '../../session/sign-in-actions.ts';

/** The sentence for each kind of error. The first pattern that matches counts. */
const SENTENCES: [RegExp, string][] = [
  [/invalid-credential|wrong-password|user-not-found/i, 'That email or password is incorrect.'],
  [/email-already-in-use/i, 'An account already exists for that email.'],
  [/weak-password/i, 'Use a stronger password with at least 6 characters.'],
  [
    /not configured|APP_BACKEND_BASE_URL/i,
    'Sign-in is not available in this build. Please try again after the app has been updated.',
  ],
  [
    /fetch|network|reach auth backend|connection|timed?\s*out/i,
    'Morlavex could not reach the account service. Check your connection and try again.',
  ],
  [
    /back from the browser/i,
    "This computer doesn't bring sign-ins back from the browser. Use your email and password.",
  ],
  [/needs the Morlavex desktop application/, GOOGLE_NEEDS_APPLICATION],
  [/token|credential|auth/i, 'Your sign-in could not be completed. Try again.'],
];

/** A sentence for the person in place of the error's technical text. */
export function describeSignInError(text: string | null | undefined) {
  if (!text) return null;
  // This has to come before the patterns: a text with "reach auth backend" would match there too,
  // and its specific advice, such as checking the date and time, would be lost.
  const advice = connectionAdviceIn(text);
  if (advice) return `Morlavex could not reach the account service. ${advice}`;
  // Specific patterns must stay above general ones. "auth/network-request-failed" matches both
  // "network" and "auth", and the earlier one blames the connection.
  const found = SENTENCES.find(([pattern]) => pattern.test(text));
  return found?.[1] ?? 'Morlavex could not finish loading your account. Try again.';
}
