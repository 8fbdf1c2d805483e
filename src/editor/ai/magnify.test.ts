/*
 * Checks the offset and scale of the magnified picture, once in the middle of its range and once
 * at its limit.
 */
import { expect, test } from 'vitest';
import { magnify } from './magnify.ts';

const view = {
  frame: { width: 800, height: 400 },
  pane: { width: 400, height: 400 },
  pan: { x: 30, y: 0 },
  zoom: 1.5,
};

test('the spot under the pointer stays under it, up to the edge of the picture', () => {
  const spot = (0.6 - 0.5) * view.pane.width;
  const { offset, scale } = magnify(view, { x: 0.6, y: 0.5 });
  expect(scale).toBe(3);
  expect((spot - offset.x) / scale).toBeCloseTo((spot - view.pan.x) / view.zoom);
  // Across, 200 − 600 × 2 gives −1000, exactly the furthest the picture may move: (800 × 3 − 400)
  // / 2. Down, 200 − 200 × 2 gives −200, well within its limit of 400.
  const edge = { ...view, pan: { x: -400, y: 0 } };
  expect(magnify(edge, { x: 1, y: 1 }).offset).toEqual({ x: -1000, y: -200 });
});
