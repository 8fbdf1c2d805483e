/*
 * Pins down which sentence is shown for an error text from outside, and which fields of the error
 * go with it. Each table row runs through the whole sanitizer, so the table also fixes the order
 * of its checks: allowance, request limit, authorization, gateway internals, and then the
 * redaction of secrets and paths. Long repeated texts check that the patterns don't slow down out
 * of proportion to the length.
 */
import { expect, test } from 'vitest';
import {
  browserSafeErrorMetadata,
  type SafeTextOptions,
  sanitizeUntrustedErrorMessage,
} from './browser-safe-error.ts';

/**
 * The sentences are written out here instead of imported, so a change of wording in the sanitizer
 * fails these tests.
 */
const FALLBACK = 'Managed model request failed.';
const AUTHORIZATION = 'Managed model authorization failed. Reconnect and try again.';
const OWN_KEY = 'Provider authorization failed. Check your key in Settings → API Providers.';
const LIMIT = 'Managed model request limit reached. Try again shortly.';
const UNAVAILABLE = 'The generation service is temporarily unavailable. Try again.';
const BUSY = 'Managed video status is busy. Try again shortly.';
/**
 * The third group starts with 4 and the fourth with "a", as the id pattern requires. An id of
 * another form would not be redacted.
 */
const ID = '550e8400-e29b-41d4-a716-446655440000';

/**
 * 'Invalid API key' without a status counts as 401, while a given 400 or 500 picks its own
 * sentence. One `[redacted]` left in the result discards the whole text, but `[redacted-path]` may
 * be shown. So an id or mail address inside a path still gives a readable message: the path
 * pattern runs later and replaces the mark along with the path.
 */
const cases: [text: unknown, options: SafeTextOptions, shown: string][] = [
  ['Bad  gateway\n', { statusCode: 502 }, 'Bad gateway'],
  ['', {}, FALLBACK],
  [undefined, { statusCode: 503 }, UNAVAILABLE],
  [Object.create(null), { fallback: 'It failed.' }, 'It failed.'],

  [
    'max budget exceeded',
    { statusCode: 429 },
    'Monthly managed model allowance reached. Try again after your usage resets.',
  ],
  [
    'Monthly managed model allowance reached. Try again after your usage resets.',
    { statusCode: 429 },
    'Monthly managed model allowance reached. Try again after your usage resets.',
  ],
  [
    'Budget has been exceeded',
    { managed: false },
    'Provider allowance reached. Check your provider account credits or limits.',
  ],
  [BUSY, {}, BUSY],
  [BUSY, { statusCode: 429 }, BUSY],
  [BUSY.toLowerCase(), { statusCode: 429 }, LIMIT],
  [`${BUSY} Or not.`, { statusCode: 429 }, LIMIT],
  ['Too many requests', { statusCode: 400 }, LIMIT],
  [
    'slow down',
    { statusCode: 429, fallback: 'Busy, try again shortly.' },
    'Busy, try again shortly.',
  ],
  ['Invalid API key', {}, AUTHORIZATION],
  ['Invalid API key', { statusCode: 400 }, FALLBACK],
  ['Invalid API key', { statusCode: 500 }, UNAVAILABLE],
  ['no', { statusCode: 403, managed: false }, OWN_KEY],
  ['litellm.BadRequestError: no', {}, UNAVAILABLE],
  ['litellm.BadRequestError: no', { statusCode: 400 }, FALLBACK],

  [
    'Managed model credentials are not ready',
    {},
    'Your account has no access to the models at the moment. Wait a minute, or sign in again.',
  ],
  [`Buy some on https://example.com/${ID}/new now`, {}, 'Buy some on example.com now'],

  ['Upload failed\n\n    at upload (a.js:1)', {}, 'Upload failed'],
  ['Request failed\r\nAt least one', {}, 'Request failed'],
  ['No\nduring handling of the above exception, x', {}, 'No'],

  ['Cannot open /tmp/input.png', {}, 'Cannot open [redacted-path]'],
  ['Cannot start /usr/bin/ffmpeg', {}, 'Cannot start [redacted-path]'],
  ["Cannot open '/media/ada/My films/a.mp4'", {}, "Cannot open '[redacted-path]'"],
  [`Cannot open "C:\\Users\\me\\${ID}.png", sorry`, {}, 'Cannot open "[redacted-path]", sorry'],
  [`Cannot open /home/me@example.com/${ID}.png`, {}, 'Cannot open [redacted-path]'],
  ['Cannot open /data/films/a', {}, 'Cannot open [redacted-path]'],
  ['D:/films/a.mp4: Invalid data', {}, '[redacted-path] Invalid data'],
  ['No room on \\\\nas\\films\\a.mp4', {}, 'No room on [redacted-path]'],
  ['/films/2026/a.mp4: Invalid data', {}, '[redacted-path]: Invalid data'],
  ["Cannot cut '/films/of Ada/a b.mp4'", {}, "Cannot cut '[redacted-path]'"],
  ["EEXIST: it exists, mkdir '/films/new'", {}, "EEXIST: it exists, mkdir '[redacted-path]'"],
  ...[
    'Use a start and/or an end frame, 16/9 or 9/16, 24/7',
    'Your life/work/balance at https://example.com/data/films/a.mp4',
    'Cannot POST /v1/images/generations',
    "No route '/fal-ai/flux/dev', see https://fal.ai/models/flux.json",
    'GET /v1/files/a.json failed',
    'The library has no /library/images/hat.png',
  ].map((text): [string, object, string] => [text, {}, text]),
  [`No user ${ID}`, {}, FALLBACK],
  ['Refused bearer abcdefgh', {}, FALLBACK],
  ['Refused sk-12345678', {}, FALLBACK],
  ['Refused: end_user-id = 12', {}, FALLBACK],
  ['Refused token:12', { statusCode: 500 }, UNAVAILABLE],
  ['Ask me@example.com', {}, FALLBACK],
  ['Two tokens: 5 of 6', {}, 'Two tokens: 5 of 6'],
];

test.each(cases)('%j with %j is shown as %j', (text, options, shown) => {
  expect(sanitizeUntrustedErrorMessage(text, options)).toBe(shown);
});

test('up to 320 characters are shown', () => {
  const longest = 'x'.repeat(320);
  expect(sanitizeUntrustedErrorMessage(longest)).toBe(longest);
  // One character more and the text is replaced as a whole, not cut; the status then picks the
  // sentence.
  expect(sanitizeUntrustedErrorMessage(`${longest}x`, { statusCode: 503 })).toBe(UNAVAILABLE);
});

// A pattern that starts its search anew from each letter would exceed the test's time limit.
test.each([
  'a',
  ' ',
  '\n',
  'a.',
  '\n at',
  'token ',
  'a@a.',
  'Bearer ',
  '1-',
  '/tmp/',
  '/-',
  " '/a/",
  'open ',
  'sk-',
])('a long hostile text of %j costs no more than its length', (piece) => {
  // The "x" and "!" keep `trim` from removing the repeated spaces and line breaks before the
  // patterns see them.
  const shown = sanitizeUntrustedErrorMessage(`x${piece.repeat(300_000)}!`);
  expect(shown.length).toBeLessThan(321);
});

test('only well-formed facts of an error travel on', () => {
  const limited = { code: 'MANAGED_MEDIA_RATE_LIMITED', statusCode: 429, retryAfterMs: 5000 };
  // The message and `payload` must be missing from the result, since only listed fields are
  // copied.
  expect(browserSafeErrorMetadata(Object.assign(new Error('x'), limited, { payload: {} }))).toEqual(
    limited,
  );
  // The lower-case code, the status given as a string and the NaN limit are dropped, whereas the
  // negative delay is kept and raised to 0.
  expect(
    browserSafeErrorMetadata({
      code: 'enoent',
      statusCode: '401',
      retryAfterMs: -5,
      limit: Number.NaN,
      resetAt: '2026-01-31T00:00:00Z',
    }),
  ).toEqual({ retryAfterMs: 0, resetAt: '2026-01-31T00:00:00Z' });
  // Null is replaced by an empty object before its fields are read, which would otherwise throw.
  expect(browserSafeErrorMetadata(null)).toEqual({});
});
