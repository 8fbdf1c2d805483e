import { expect, test } from 'vitest';
import {
  extractFalDownstreamFailure,
  extractFalErrorMessage,
  extractFalResultUrls,
} from './answers.ts';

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

test.each([
  [{ status: 500, body: { detail: 'Downstream is gone' } }, 'Downstream is gone'],
  [{ body: { detail: [{ msg: 'x' }, { type: 'gateway timeout', msg: 'Slow' }] } }, 'Slow'],
  [{ status: 504, message: 'Gateway', body: { detail: 'late' } }, 'Gateway'],
  [{ status: 504 }, 'Fal downstream service timed out'],
  [{ status: 500, message: 'Downstream' }, undefined],
  [new TypeError('fetch failed'), undefined],
])('the failure %o is final: %s', (error, reason) => {
  expect(extractFalDownstreamFailure(error)).toBe(reason);
});

test('results are found wherever a model puts them, in a fixed order and once', () => {
  const data = {
    ...{ videos: [{ url: 'f' }, 'a'], images: ['e', { url: '' }, null], url: 'd' },
    ...{ output: { url: 'c', images: ['g'], videos: ['h'] }, image: 'b', video: { url: 'a' } },
  };
  expect(extractFalResultUrls({ data })).toEqual(['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h']);
  expect(extractFalResultUrls(undefined)).toEqual([]);
});
