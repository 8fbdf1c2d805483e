/*
 * Checks the functions that compute and write ranges with tables of cases, mostly at the limits:
 * times outside the recording, text that is no length, and stored ranges that don't fit.
 */
import { expect, test } from 'vitest';
import { exactClockText, fitRange, moveRange, resizeRange, type TrimGrip } from './trim-range.ts';

const range = { start: 3, end: 5 };

// The columns are the grip, the wanted time, and the expected start and end. A start sent to 9
// stops at 5 - 0.1 = 4.9; a range sent to 99 keeps its 2 s and stops at 8.
test.each<[TrimGrip, number, number, number]>([
  ['start', 4, 4, 5],
  ['start', 9, 4.9, 5],
  ['start', -1, 0, 5],
  ['end', 1, 3, 3.1],
  ['end', 99, 3, 10],
  ['range', 1, 1, 3],
  ['range', 99, 8, 10],
  ['range', -5, 0, 2],
])('moving the %s to %d gives %d to %d', (grip, time, start, end) => {
  expect(moveRange(grip, range, time, 10)).toEqual({ start, end });
});

// An end of 5 means that the text was ignored. "0.01" is raised to the shortest length, 0.1.
test.each([
  ['0', 5],
  ['abc', 5],
  ['', 5],
  ['-2', 5],
  ['Infinity', 5],
  ['0.01', 3.1],
  ['1.5', 4.5],
  ['100', 10],
])('the length "%s" ends the range at %d', (written, end) => {
  expect(resizeRange(range, written, 10)).toEqual({ start: 3, end });
});

test.each([
  [undefined, undefined, 10, { start: 0, end: 10 }],
  [2, 4, 10, { start: 2, end: 4 }],
  [2, 40, 10, { start: 2, end: 10 }],
  [20, 40, 10, { start: 9.9, end: 10 }],
])('a stored range from %s to %s of %d s is %j', (start, end, duration, fitted) => {
  expect(fitRange(start, end, duration)).toEqual(fitted);
});

// Hundredths are cut off, not rounded: 65.259 gives 05.25.
test.each([
  [0, '00:00.00'],
  [Number.NaN, '00:00.00'],
  [8.29, '00:08.29'],
  [65.259, '01:05.25'],
  [6000, '100:00.00'],
])('%d s are written %s', (seconds, text) => {
  expect(exactClockText(seconds)).toBe(text);
});
