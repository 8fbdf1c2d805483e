import { expect, test } from 'vitest';
import { sentenceOf } from './failure-text.ts';

test('people do not read what the system says about a broken disk', () => {
  const thrown = Object.assign(new Error('EIO: i/o error, write'), {
    code: 'EIO',
    syscall: 'write',
  });
  expect(sentenceOf(thrown, 'It could not be saved.')).toBe('It could not be saved.');
});
