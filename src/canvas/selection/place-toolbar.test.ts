/*
 * Checks where the toolbar lands for frames inside, across and outside the visible area, at a zoom
 * of 1, where the frame has no extra rise.
 */
import { expect, test } from 'vitest';
import { placeToolbar } from './place-toolbar.ts';

const visible = { left: 0, top: 50, right: 1440, bottom: 900 };
const bar = { width: 280, height: 40 };
const frame = (left: number, top: number, width: number, height = 300) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});

// In the first case x is 1100 - 280 = 820 and y is 200 - 2 - 40 = 158. At the upper edge y would
// be 80 - 42 = 38, above the visible 50, so the bar goes to 380 + 20 = 400.
test.each([
  ['over the right end of its frame', frame(300, 200, 800), { x: 820, y: 158 }],
  ['in view with a frame beyond the right edge', frame(1000, 200, 3000), { x: 1148, y: 158 }],
  [
    'in view with a frame around the whole window',
    frame(-900, -900, 5000, 5000),
    { x: 1148, y: 62 },
  ],
  [
    'over the name of a narrow group',
    { ...frame(300, 200, 400), hasName: true },
    { x: 420, y: 132 },
  ],
  ['below a frame at the upper edge', frame(300, 80, 800), { x: 820, y: 400 }],
  ['out of sight with its frame', frame(-2000, 200, 500), { x: -1500, y: 158 }],
])('the tools of a selection lie %s', (_where, at, expected) => {
  expect(placeToolbar(at, bar, visible, 1)).toEqual(expected);
});
