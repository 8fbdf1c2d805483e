/*
 * Checks which text a user reads after a failed generation, and which failures leave open that the
 * provider may still finish the task. Both are tables of cases, in which the order of the checks
 * matters as much as the patterns.
 */
import { expect, test } from 'vitest';
import { getUserFacingGenerationError, isPassingFailure } from './failures.ts';

/**
 * The fields are assigned over a real Error, so a case can also replace its name.
 */
const error = (message: string, fields = {}) => Object.assign(new Error(message), fields);
/**
 * The code and the status look like machine codes, so neither may show up in the expected texts.
 */
const google = {
  error: { message: 'The size is wrong.', code: 'BAD', status: 'INVALID_ARGUMENT' },
};

// A whole-number statusCode lets the error's own trimmed message win; without one the provider's
// text comes first. "size is" is dropped because the main sentence already contains it.
test.each([
  { failure: error(' refused ', { statusCode: 400, providerError: google }), text: 'refused' },
  { failure: error('refused', { providerError: google }), text: 'The size is wrong.' },
  {
    failure: { providerError: { ...google, message: 'Choose another one.' } },
    text: 'The size is wrong. Choose another one.',
  },
  { failure: { providerError: { ...google, message: 'size is' } }, text: 'The size is wrong.' },
  { failure: error('plain', { providerError: 'text' }), text: 'plain' },
  { failure: undefined, text: 'Image generation failed' },
])('the user reads "$text"', ({ failure, text }) => {
  expect(getUserFacingGenerationError(failure, 'Image generation failed')).toBe(text);
});

// Final states, refusals and ended tasks are tested before server errors, so "Invalid API key"
// with 503 doesn't pass. "invalid json" is exempt from the refusals, and 5000 is no status because
// the pattern wants exactly three digits.
test.each([
  { failure: error('fetch failed'), passes: true },
  { failure: error('fetch failed'), state: 'FAILED', passes: false },
  { failure: error('x', { providerError: { status: 'expired' } }), passes: false },
  { failure: error('Fal task failed: HTTP 500'), passes: false },
  { failure: error('The operation has expired'), passes: false },
  { failure: error('Invalid API key', { statusCode: 503 }), passes: false },
  { failure: error('validation: invalid json', { statusCode: 502 }), passes: true },
  { failure: error('x', { cause: { statusCode: 502 } }), passes: true },
  { failure: error('x', { response: { status: 500 } }), passes: true },
  { failure: error('Gateway said 504.'), passes: true },
  { failure: error('It cost 5000 credits'), passes: false },
  { failure: error('x', { name: 'TimeoutError' }), passes: true },
  { failure: error('x', { cause: { code: 'UND_ERR_SOCKET' } }), passes: true },
  { failure: error('The model has no such ratio', { statusCode: 404 }), passes: false },
])('$failure in state "$state" may pass: $passes', ({ failure, state, passes }) => {
  // Rows without a state pass undefined, which selects the empty default.
  expect(isPassingFailure(failure, state)).toBe(passes);
});
