import { expect, test } from 'vitest';
import { dragArea, easeVelocity, edgeVelocity } from './edge-auto-pan.ts';

const area = { left: 0, top: 0, right: 1000, bottom: 600 };

test.each([
  ['in the middle', { x: 500, y: 300 }, { x: 0, y: 0 }],
  ['at the left edge', { x: 0, y: 300 }, { x: 18, y: 0 }],
  ['beyond the last corner', { x: 1100, y: 700 }, { x: -18, y: -18 }],
  ['near the top', { x: 500, y: 28 }, { x: 0, y: 4.5 }],
])('a pointer %s moves the view by %o', (_where, pointer, velocity) => {
  const { x, y } = edgeVelocity(pointer, area);
  expect({ x: x + 0, y: y + 0 }).toEqual(velocity);
});

test('the view gains speed within 60 ms', () => {
  const target = { x: 10, y: 0 };
  const speeds = [0, 30, 60].map((elapsed) => easeVelocity({ x: 0, y: 0 }, target, elapsed).x);
  expect(speeds).toEqual([0, 5, 10]);
});

test('a panel moves the edge at which the view begins to move, a bar in a corner does not', () => {
  const panel = { left: 700, top: 0, right: 1000, bottom: 600 };
  const bar = { left: 20, top: 540, right: 60, bottom: 580 };
  expect(dragArea({ surface: area, overlays: [bar, panel] })).toEqual({ ...area, right: 700 });
});
