/*
 * Checks whom a failure is blamed on, and that its code and reason are shortened and redacted.
 */
import { expect, test } from 'vitest';
import { classifyGenerationError } from './classify-error.ts';

// The code's prefix is matched in capitals, so "managed_x" stays unknown. An empty `statusCode`
// gives way to `httpStatus`, and a status of "error" is no number and is left out.
test.each([
  [{ statusCode: 429 }, 'user', 429],
  [{ code: 'MANAGED_MEDIA_REQUEST_FAILED', statusCode: 500 }, 'morlavex', 500],
  [{ code: 'managed_x', message: 'Timeout' }, 'unknown', undefined],
  [{ statusCode: 502, message: 'Bad gateway' }, 'provider', 502],
  [{ statusCode: '', httpStatus: 503, message: 'Gone' }, 'provider', 503],
  [{ status: 'error', message: 'Timeout' }, 'unknown', undefined],
  [{ statusCode: 404, message: 'Not found' }, 'user', 404],
  [{ message: 'Unauthorised' }, 'user', undefined],
  [{ message: 'Fal is busy' }, 'provider', undefined],
  [null, 'unknown', undefined],
])('%j is the fault of: %s', (error, errorClass, status) => {
  const { error_class, http_status } = classifyGenerationError(error);
  expect([error_class, http_status]).toEqual([errorClass, status]);
});

// "[redacted]" and the space take 11 characters, which leaves 245 of the 256 for the rest.
test('the reason of a failure names nobody and stays short', () => {
  const code = 'C'.repeat(90);
  expect(
    classifyGenerationError({ errorCode: code, detail: `me@x.example ${'a'.repeat(400)}` }),
  ).toEqual({
    error_class: 'unknown',
    error_code: code.slice(0, 80),
    error_message: `[redacted] ${'a'.repeat(245)}`,
  });
});
