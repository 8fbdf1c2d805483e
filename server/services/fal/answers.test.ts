/*
 * Feeds hand-written answers and errors to the functions that read fal's replies, and compares the
 * message, the reason or the list of addresses they give back.
 */
import { expect, test } from 'vitest';
import {
  extractFalErrorMessage,
  extractFalResultFailure,
  extractFalResultUrls,
} from './answers.ts';

// Entries of `detail` are tried first and in order, and blank ones are skipped: 'value_error' wins
// over the outer message 'other'. An object in `error` holds no text, so the fallback is used.
test.each([
  [{ detail: [{ type: ' ' }, { msg: ' Too long ', type: 'value_error' }] }, 'Too long'],
  [{ detail: [7, { type: 'value_error' }], message: 'other' }, 'value_error'],
  [{ detail: 'No such model' }, 'No such model'],
  [{ detail: [], error: 'Locked' }, 'Locked'],
  [{ error: { code: 1 } }, 'fallback'],
  [null, 'fallback'],
])('the refusal %o says "%s"', (answer, text) => {
  expect(extractFalErrorMessage(answer, 'fallback')).toBe(text);
});

// Wording alone doesn't decide: 'Gateway timeout' as a plain string with status 500 may pass,
// while the same words as the type of an entry are final.
test.each([
  [{ statusCode: 500, providerError: { detail: 'Downstream is gone' } }, 'Downstream is gone'],
  [{ providerError: { detail: [{ msg: 'x' }, { type: 'gateway timeout', msg: 'Slow' }] } }, 'Slow'],
  [
    { statusCode: 500, providerError: { error_type: 'runner_error', detail: 'Out of memory' } },
    'Out of memory',
  ],
  [{ statusCode: 422, providerError: { detail: 'Flagged' } }, 'Flagged'],
  // A failure of the gateway: the result can still be fetched.
  [{ statusCode: 504, message: 'Gateway', providerError: { detail: 'late' } }, undefined],
  [{ statusCode: 503, providerError: { detail: 'Service Unavailable' } }, undefined],
  [{ statusCode: 500, providerError: { detail: 'Gateway timeout' } }, undefined],
  [{ statusCode: 500, message: 'Downstream' }, undefined],
  [{ statusCode: 429 }, undefined],
  [new TypeError('fetch failed'), undefined],
])('a result that is refused with %o is gone for good: %s', (error, reason) => {
  expect(extractFalResultFailure(error)).toBe(reason);
});

test('results are found wherever a model puts them, in a fixed order and once', () => {
  // The letters follow the expected order; the second 'a', the empty address and null drop out.
  const data = {
    videos: [{ url: 'f' }, 'a'],
    images: ['e', { url: '' }, null],
    url: 'd',
    output: { url: 'c', images: ['g'], videos: ['h'] },
    image: 'b',
    video: { url: 'a' },
  };
  expect(extractFalResultUrls({ data })).toEqual(['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h']);
  expect(extractFalResultUrls(undefined)).toEqual([]);
});
