/*
 * Checks the zoom, edge and pinch sums of view.ts with plain numbers, measured from the middle of
 * the viewer.
 */
import { expect, test } from 'vitest';
import { keepInside, pinchOf, pinchView, WHOLE, zoomAbout, zoomByWheel } from './view.ts';

const viewer = { width: 1000, height: 800 };

test('zooming keeps in place what lies under the pointer, between the whole picture and three times it', () => {
  const anchor = { x: 100, y: -50 };
  const closer = zoomAbout(WHOLE, 2, anchor);
  expect(closer).toEqual({ zoom: 2, x: -100, y: 50 });
  const back = zoomAbout(closer, 0.5, anchor);
  // Adding 0 turns a possible -0 into 0, which toEqual tells apart.
  expect([back.zoom, back.x + 0, back.y + 0]).toEqual([1, 0, 0]);
  expect(zoomAbout(WHOLE, 9).zoom).toBe(3);
  expect(zoomByWheel(1, -100)).toBeCloseTo(Math.exp(0.12));
});

test('a picture is moved as far as its edge, and not at all while it fits', () => {
  const media = { width: 900, height: 300 };
  // The doubled width is 1800, which leaves (1800 - 1000) / 2 = 400 to each side. The doubled
  // height of 600 still fits into 800.
  expect(keepInside({ zoom: 2, x: 999, y: 999 }, media, viewer)).toEqual({ zoom: 2, x: 400, y: 0 });
  expect(keepInside({ zoom: 1, x: 50, y: 50 }, media, viewer)).toEqual(WHOLE);
});

test('two fingers hold the picture', () => {
  const before = pinchOf([
    { x: 0, y: 0 },
    { x: 100, y: 0 },
  ])!;
  const now = pinchOf([
    { x: 10, y: 20 },
    { x: 210, y: 20 },
  ])!;
  // The distance doubles and the middle goes from (50, 0) to (110, 20), so x is 110 - 50 * 2 = 10.
  expect(pinchView(WHOLE, before, now)).toEqual({ zoom: 2, x: 10, y: 20 });
  expect(pinchOf([{ x: 0, y: 0 }])).toBeUndefined();
});
