/*
 * Checks that context menus and flyouts turn to the side with room and keep their margin of 8.
 */
import { expect, test } from 'vitest';
import { placeContextMenu, placeFlyout } from './place-menu.ts';

const window = { width: 1000, height: 600 };

// At x = 990 a menu 200 wide doesn't fit, so it flips to 990 - 200 - 8 = 782. One 700 high flips
// up as well, but is then held at 8.
test.each([
  ['in the open', { x: 100, y: 50 }, 300, { left: 100, top: 50, origin: 'top-left' }],
  ['at the right edge', { x: 990, y: 50 }, 300, { left: 782, top: 50, origin: 'top-right' }],
  ['in the last corner', { x: 995, y: 595 }, 300, { left: 787, top: 287, origin: 'bottom-right' }],
  ['taller than the window', { x: 5, y: 50 }, 700, { left: 8, top: 8, origin: 'bottom-left' }],
])('a menu %s', (_where, point, height, placement) => {
  expect(placeContextMenu(point, { width: 200, height }, window)).toEqual(placement);
});

test('a flyout goes to the side with room, level with its entry', () => {
  const flyout = { width: 192, height: 100 };
  expect(placeFlyout({ left: 100, right: 324 }, 200, flyout, window)).toEqual({
    left: 332,
    top: 150,
    origin: 'top-left',
  });
  // The middle at 590 would put the top at 540; 600 - 100 - 8 = 492 is the lowest allowed.
  expect(placeFlyout({ left: 700, right: 924 }, 590, flyout, window)).toEqual({
    left: 500,
    top: 492,
    origin: 'top-right',
  });
});
