/*
 * Checks the view that a pinch leads to, starting from an unmoved view at zoom 1.
 */
import { expect, test } from 'vitest';
import { applyPinch, pinchOf } from './pinch.ts';

const anchor = { x: 500, y: 300 };
const view = { x: 0, y: 0, zoom: 1 };
/**
 * Both fingers lie on one line: `apart(200, -50)` puts them at -50 and 150, so the centre stays at
 * 50.
 */
const apart = (distance: number, x = 0) => pinchOf({ x, y: 0 }, { x: x + distance, y: 0 });

test.each([
  ['two fingers that move together pan', apart(100), apart(100, 30), { x: 30, y: 0, zoom: 1 }],
  ['a spread zooms about the middle', apart(100), apart(200, -50), { x: -500, y: -300, zoom: 2 }],
  ['the zoom has its limits', apart(100), apart(1000, -450), { x: -500, y: -300, zoom: 2 }],
  ['fingers on one point only count as a start', apart(0), apart(100), view],
])('%s', (_title, before, now, expected) => {
  expect(applyPinch(view, before, now, anchor)).toEqual(expected);
});
