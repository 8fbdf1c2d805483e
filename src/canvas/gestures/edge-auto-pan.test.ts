/*
 * Checks the speed of the view for pointers near edges and panels, and how that speed builds up
 * over time.
 */
import { expect, test } from 'vitest';
import { easeVelocity, edgeVelocity } from './edge-auto-pan.ts';

/**
 * At 600 high, this exceeds half the surface and counts as a panel; the bar, 60 by 40, doesn't.
 */
const panel = { left: 700, top: 0, right: 1000, bottom: 600 };
const bar = { left: 0, top: 540, right: 60, bottom: 580 };

test.each([
  ['in the middle', { x: 500, y: 300 }, { x: 0, y: 0 }],
  ['at the left edge', { x: 0, y: 300 }, { x: 15, y: 0 }],
  ['beyond the first corner', { x: -100, y: -100 }, { x: 15, y: 15 }],
  ['near the top', { x: 500, y: 15 }, { x: 0, y: 3.75 }],
  ['near the top, as a selection frame ends', { x: 500, y: 30 }, { x: 0, y: 0 }],
  ['over a small bar at the edge', { x: 0, y: 560 }, { x: 15, y: 0 }],
  ['close to a panel', { x: 685, y: 300 }, { x: -3.75, y: 0 }],
  ['over a panel', { x: 800, y: 300 }, { x: 0, y: 0 }],
])('a pointer %s moves the view by %o', (_where, pointer, velocity) => {
  const surface = { left: 0, top: 0, right: 1000, bottom: 600 };
  // At y = 15, half of the 30 pixel zone is left: 15 * 0.5 ** 2 = 3.75.
  const { x, y } = edgeVelocity(pointer, { surface, overlays: [bar, panel] });
  // Adding 0 turns -0 into 0, which toEqual tells apart.
  expect({ x: x + 0, y: y + 0 }).toEqual(velocity);
});

test('the view gains speed within 60 ms', () => {
  const target = { x: 10, y: 0 };
  const speeds = [0, 30, 60].map((elapsed) => easeVelocity({ x: 0, y: 0 }, target, elapsed).x);
  expect(speeds).toEqual([0, 5, 10]);
});
