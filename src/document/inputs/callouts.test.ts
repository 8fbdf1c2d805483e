/*
 * Checks how callout codes are written, read, sorted and given out, with counters that each call
 * returns anew for the next one.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import {
  allocateDuplicateCode,
  assignDuplicateCodes,
  calloutSuffixForOrdinal,
  calloutSuffixOrdinal,
  compareCalloutCodes,
  fillCalloutCodes,
  formatCalloutCode,
  INITIAL_CALLOUTS,
  parseCalloutCode,
  reserveCalloutCode,
} from './callouts.ts';

// The suffixes count in 24 letters without a zero: for 49, 48 % 24 gives A and the rest is 2,
// which gives B, so the result is BA.
test.each([
  [0, ''],
  [1, 'A'],
  [24, 'Z'],
  [25, 'AA'],
  [26, 'AB'],
  [48, 'AZ'],
  [49, 'BA'],
])('suffix %i is "%s"', (ordinal, suffix) => {
  expect(calloutSuffixForOrdinal(ordinal)).toBe(suffix);
  expect(calloutSuffixOrdinal(suffix)).toBe(ordinal);
});

test('letters that look like digits, and leading zeros, are no codes', () => {
  expect(['1I', '2O', '01', 'A', ''].map(parseCalloutCode)).toEqual(Array(5).fill(undefined));
  expect(() => formatCalloutCode(0, '')).toThrow('Invalid callout stem: 0');
  expect(() => formatCalloutCode(1, 'I')).toThrow('Invalid callout suffix: I');
});

test('codes sort by number, then by copy', () => {
  expect(['3AA', '10', '2', '3Z', '3'].sort(compareCalloutCodes)).toEqual([
    '2',
    '3',
    '3Z',
    '3AA',
    '10',
  ]);
});

// C is ordinal 3, so the cursor for 5 moves to 4, which is D. A copy of 5A then gets 5E, since
// only the number of the source counts, not its letter.
test('copies count on from the codes in use', () => {
  const state = reserveCalloutCode(INITIAL_CALLOUTS, '5C');
  expect(state).toEqual({ nextCalloutNumber: 6, calloutSuffixCursor: { 5: 4 } });
  const first = allocateDuplicateCode(state, '5');
  expect([first.code, allocateDuplicateCode(first.state, '5A').code]).toEqual(['5D', '5E']);
  expect(() => assignDuplicateCodes(state, [makeNode('a')], [])).toThrow(
    'one source code per node',
  );
});

// The codes in use are reserved before any is given out. The highest is 4, so a gets 5 and d gets
// 6; the gap at 2 and 3 stays open.
test('a loaded node without a code takes none that a later node has', () => {
  const { nodes } = fillCalloutCodes(INITIAL_CALLOUTS, [
    makeNode('a'),
    makeNode('b', 'Image', { calloutCode: '1' }),
    makeNode('c', 'Image', { calloutCode: '4' }),
    makeNode('d'),
  ]);
  expect(nodes.map(({ calloutCode }) => calloutCode)).toEqual(['5', '1', '4', '6']);
});
