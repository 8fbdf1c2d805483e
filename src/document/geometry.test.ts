/*
 * Pins down the numbers behind the layout of the canvas: ratios, card sizes, columns of groups,
 * zooming, the limits of panning and the area that panels leave free. The functions are called
 * directly with plain values, so the expected results can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { parseAspectRatioLabel } from '../../shared/models/aspect-ratio.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { indexNodes } from './node-index.ts';
import { columnsFor } from './places/groups.ts';
import { getNodeBox, getNodeHeight, getNodeWidth } from './places/node-size.ts';
import { applyWheelStep, constrainViewport, subtractOverlayRects } from './places/viewport.ts';

test.each([
  ['16:9', 16 / 9],
  ['1920/1080', 16 / 9],
  [' 19.5:9 ', 19.5 / 9],
  ['Auto', undefined],
  ['', undefined],
  ['0:1', undefined],
  ['16x9', undefined],
])('the ratio of "%s" is %s', (text, ratio) => {
  expect(parseAspectRatioLabel(text)).toBe(ratio);
});

test('cards take the size that their type, their picture and their source ask for', () => {
  const idle = makeNode('idle');
  expect([getNodeWidth(idle), getNodeHeight(idle)]).toEqual([365, 365 / (4 / 3)]);
  const trim = makeNode('trim', 'Video Trim', { parentIds: ['clip'] });
  expect([getNodeWidth(trim), getNodeHeight(trim)]).toEqual([340, 380]);
  const part = { ...trim, resultUrl: '/library/videos/part.mp4', resultAspectRatio: '5/2' };
  expect([getNodeWidth(part), getNodeHeight(part)]).toEqual([500, 200]);
  const portrait = makeNode('clip', 'Video', {
    status: 'success',
    resultUrl: '/library/videos/a.mp4',
    resultAspectRatio: '9:16',
  });
  // Only with an index can the card look up its source. The portrait clip then makes it narrower
  // than the 340 it has by itself.
  expect(getNodeBox(trim, indexNodes([portrait, trim]))).toMatchObject({ right: 281 });
  const stack = makeNode('stack', 'Image', {
    status: 'success',
    resultUrl: '/a.png',
    resultAspectRatios: ['1:1', '2:1'],
    carouselIndex: 3,
    customWidth: 400,
  });
  // Index 3 lies beyond the two ratios, so the last one counts: 400 wide at 2:1 is 200 high. The
  // first would give 400.
  expect(getNodeHeight(stack)).toBe(200);
  const character = makeNode('character', 'Character');
  expect(getNodeHeight(character)).toBe(215);
  expect(getNodeHeight({ ...character, customWidth: 360 })).toBe(430);
});

// The grid counts match the square root rounded up: 2.24 for five nodes and 2.65 for seven both
// give 3.
test.each([
  [5, 'grid', 3],
  [7, 'grid', 3],
  [1, 'grid', 1],
  [4, 'row', 4],
  [4, 'column', 1],
] as const)('%i nodes as a %s stand in %i columns', (count, alignment, columns) => {
  expect(columnsFor(alignment, count)).toBe(columns);
});

test('the wheel zooms about its anchor and stops at the limits', () => {
  const start = { x: 0, y: 0, zoom: 1 };
  const anchor = { x: 100, y: 100 };
  const out = applyWheelStep(start, { kind: 'zoom', delta: 100, anchor });
  // A delta of 100 divides the zoom by e, about 2.718. The next check makes sure that the canvas
  // point under the anchor stays there.
  expect(out.zoom).toBeCloseTo(0.368, 3);
  expect((anchor.x - out.x) / out.zoom).toBeCloseTo(100);
  expect(applyWheelStep({ ...start, zoom: 1.9 }, { kind: 'zoom', delta: -100, anchor }).zoom).toBe(
    2,
  );
});

test('pushing the content far away gets harder and ends; the way back is free', () => {
  const size = { width: 1000, height: 800 };
  const content = { left: 0, top: 0, right: 400, bottom: 300 };
  const least = 500 - (400 + 2250);
  let viewport = { x: least, y: 0, zoom: 1 };
  // Each push starts from the viewport that the last one left. All together they ask for 60,000,
  // yet x ends between 100 and 500 beyond the limit of -2150.
  for (let push = 0; push < 200; push += 1) {
    viewport = constrainViewport(viewport, { ...viewport, x: viewport.x - 300 }, size, content);
  }
  expect(viewport.x).toBeGreaterThanOrEqual(least - 500);
  expect(viewport.x).toBeLessThan(least - 100);
  const back = { ...viewport, x: viewport.x + 300 };
  expect(constrainViewport(viewport, back, size, content)).toEqual(back);
  // Without content there is nothing to lose sight of, so no limit applies.
  expect(constrainViewport(viewport, { ...viewport, x: -9e9 }, size, undefined).x).toBe(-9e9);
});

test('a panel at the side takes that side of the free area', () => {
  const area = { left: 0, top: 0, right: 1440, bottom: 900 };
  const panel = { left: 1140, top: 0, right: 1440, bottom: 900 };
  // The panel covers the full height from 1140 on, so only the right edge moves.
  expect(subtractOverlayRects(area, [panel])).toEqual({ ...area, right: 1140 });
});
