/*
 * Checks at chosen ticks of the slow pace which letters are final.
 */
import { expect, test } from 'vitest';
import { scrambledAt } from './scramble.ts';

test('a text settles from the left and keeps its gaps', () => {
  const text = 'ab cd';
  // At three ticks per letter, tick 4 settles the indexes below 4 / 3, so 0 and 1, and tick 15
  // settles all five.
  const settled = [0, 1, 4, 12, 15].map((tick) => scrambledAt(text, tick, 'slow'));
  const random = '[A-Z0-9!@#$%^&*()_+]';
  expect(settled[0]).toMatch(new RegExp(`^${random}{2} ${random}{2}$`));
  expect(settled[1]).toMatch(new RegExp(`^a${random} ${random}{2}$`));
  expect(settled[2]).toMatch(new RegExp(`^ab ${random}{2}$`));
  expect(settled[3]).toMatch(new RegExp(`^ab c${random}$`));
  expect(settled[4]).toBe(text);
});
