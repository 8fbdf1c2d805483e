/*
 * Checks that a drag is divided by the zoom, and that widths stay between 200 and 1000.
 */
import { expect, test } from 'vitest';
import { resizedWidth } from './resize-card.ts';

test.each([
  [365, 100, 1, 465],
  [365, 100, 0.5, 565],
  [365, 500, 0.5, 1000],
  [365, -2000, 1, 200],
  [180, 5, 1, 200],
])('a card of %i px dragged by %i px at zoom %d is %i px wide', (start, dragged, zoom, width) => {
  expect(resizedWidth(start, dragged, zoom)).toBe(width);
});
