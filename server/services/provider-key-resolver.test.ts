/*
 * Pins the order in which the Gemini key is chosen: the saved one, `GEMINI_API_KEY`, then
 * `GOOGLE_API_KEY`, trimmed, or else an empty text.
 */
import { expect, test } from 'vitest';
import { resolveGeminiApiKey } from './provider-key-resolver.ts';

test.each([
  ['saved ', { GEMINI_API_KEY: 'own', GOOGLE_API_KEY: 'google' }, 'saved'],
  ['', { GEMINI_API_KEY: 'own', GOOGLE_API_KEY: 'google' }, 'own'],
  [undefined, { GOOGLE_API_KEY: 'google' }, 'google'],
  [undefined, {}, ''],
])('%j beside %o gives %j', (GEMINI_API_KEY, environment, key) => {
  expect(resolveGeminiApiKey({ GEMINI_API_KEY }, environment)).toBe(key);
});
