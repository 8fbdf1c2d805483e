/*
 * Checks that the changes between two texts rebuild the newer one and are refused for another
 * text.
 */
import { expect, test } from 'vitest';
import { applyLineChanges, findLineChanges } from './line-changes.ts';

test.each([
  { before: '1\na\nb\nc', after: '2\na\nB\nc', told: 2 },
  { before: '1\na', after: '2\na\nb\nc', told: 3 },
  { before: '1\na\nb\nc', after: '2\na', told: 1 },
  { before: '1', after: '1', told: 0 },
])('$before becomes $after by $told lines', ({ before, after, told }) => {
  const changes = findLineChanges(before, after);
  expect(changes.lines).toHaveLength(told);
  expect(applyLineChanges(before, changes)).toBe(after);
  expect(applyLineChanges(`0${before}`, changes)).toBeUndefined();
});
