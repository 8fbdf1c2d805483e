/*
 * Checks which trouble `findAccountTrouble` reads from the answers of services, given as plain
 * sentences or as objects with codes. Many rows contain words that fit more than one trouble, so
 * they guard the order of the patterns as well as their words.
 */
import { expect, test } from 'vitest';
import { findAccountTrouble } from './account-troubles.ts';

// "API key is missing ACLs" would also fit 'wrong-key', through "key" followed by "missing"; it is
// 'scope' because that pattern is tried earlier. The last two rows make sure that a bare refusal
// or an overloaded model isn't blamed on the key.
test.each([
  ['wrong-key', 'The API key you provided does not exist'],
  ['wrong-key', { reason: 'CREDENTIALS_MISSING' }],
  ['wrong-key', "Method doesn't allow unregistered callers"],
  ['key-ended', 'The API key xai-...11 was disabled by its owner'],
  ['key-ended', 'Your token was compromised'],
  ['key-ended', { reason: 'CONSUMER_INVALID' }],
  ['key-ended', 'The project you are requesting has been archived'],
  ['credit', 'Your credit balance is too low'],
  ['credit', { errors: [{ code: 'accountInsufficientFunds' }] }],
  ['credit', 'Please top up your wallet'],
  ['billing', { reason: 'BILLING_DISABLED' }],
  ['region', "OpenAI's services are not available in your country."],
  ['region', 'Access from your region is restricted'],
  ['restricted-to-address', { code: 'ip_not_authorized', message: 'Not from here' }],
  ['restricted-to-address', 'The IP is not in the whitelist'],
  ['restricted-to-services', 'Requests to this API method ModelService.ListModels are blocked.'],
  ['scope', 'API key is missing ACLs required to perform this request'],
  ['scope', 'This API key is not authorized to list models'],
  ['account-closed', 'This team was suspended because of a violation'],
  ['service-off', 'The Generative Language API is not enabled for this project'],
  [undefined, 'Forbidden'],
  [undefined, 'The model is overloaded'],
])('%s: %j', (trouble, answer) => {
  expect(findAccountTrouble(answer)).toBe(trouble);
});
