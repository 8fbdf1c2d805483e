/*
 * Fixes which of an error's texts reaches the user. A message with an integer status code wins
 * over the provider's own error, which in turn wins over a message without one.
 */
import { expect, test } from 'vitest';
import { getUserFacingGenerationError } from './failures.ts';

const error = (message: string, fields = {}) => Object.assign(new Error(message), fields);
const google = {
  error: { message: 'The size is wrong.', code: 'BAD', status: 'INVALID_ARGUMENT' },
};

// BAD and INVALID_ARGUMENT are dropped as mere codes, and "size is" because the main message
// already contains it. A provider error that isn't an object yields no text.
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
