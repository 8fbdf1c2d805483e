import { expect, test } from 'vitest';
import { getControlZoomScale, placePanel, type Side } from './place-panel.ts';

const visible = { left: 60, top: 50, right: 1440, bottom: 900 };
const panel = { width: 600, height: 120 };
const card = (left: number, top: number, width = 400, height = 300) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
  nameHeight: 28,
});

test.each([
  ['under the middle of its card', card(500, 100), { x: 400, y: 412 }],
  ['inside the left edge', card(70, 100), { x: 72, y: 412 }],
  ['inside the right edge', card(1200, 100), { x: 828, y: 412 }],
  ['over its name where nothing is free below', card(500, 550), { x: 400, y: 390 }],
  ['on a card that fills the window', card(500, 60, 400, 900), { x: 400, y: 768 }],
  ['out of sight with a card above the window', card(500, -700), { x: 400, y: -388 }],
  ['out of sight with a card below it', card(500, 1200), { x: 400, y: 1040 }],
  ['out of sight with a card on its left', card(-900, 100), { x: -500, y: 412 }],
])('the panel lies %s', (_where, at, expected) => {
  expect(placePanel(at, panel, visible)).toMatchObject(expected);
});

test('the panel stays on its side until it covers much of the card', () => {
  const sideAt = (top: number, before: Side) =>
    placePanel(card(500, top), panel, visible, before).side;
  expect([400, 500, 560].map((top) => sideAt(top, 'below'))).toEqual(['below', 'below', 'above']);
  expect([400, 200, 60].map((top) => sideAt(top, 'above'))).toEqual(['above', 'above', 'below']);
});

test.each([
  [0.5, 1.6],
  [0.9, 1],
  [2, 0.5],
])('at zoom %s a control is drawn %s times its size', (zoom, scale) => {
  expect(getControlZoomScale(zoom)).toBe(scale);
});
