/*
 * Checks the sentence that people get when an error's system code lies in its cause, or has no
 * sentence.
 */
import { expect, test } from 'vitest';
import { sentenceOf } from './failure-text.ts';

test('whoever’s clock is wrong hears of that, and not of the connection', () => {
  const cause = Object.assign(new Error('certificate is not yet valid'), {
    code: 'CERT_NOT_YET_VALID',
  });
  expect(sentenceOf(new TypeError('fetch failed', { cause }))).toBe(
    "The connection failed. Check this computer's date and time.",
  );
});

test('people do not read what the system says about a broken disk', () => {
  // `EIO` has no sentence in the table, so `syscall` empties the words and the fallback steps in.
  const thrown = Object.assign(new Error('EIO: i/o error, write'), {
    code: 'EIO',
    syscall: 'write',
  });
  expect(sentenceOf(thrown, 'It could not be saved.')).toBe('It could not be saved.');
});
