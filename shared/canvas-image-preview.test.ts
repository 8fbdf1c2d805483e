/*
 * Checks how a picture on the canvas gets its preview: the choice of a width from size, zoom and
 * pixel ratio, the reading of that width from a query value, and its addition to an address. Null
 * stands for the original file throughout.
 */
import { expect, test } from 'vitest';
import {
  appendCanvasImagePreview,
  type CanvasImagePreviewWidth,
  chooseCanvasImagePreviewWidth,
  parseCanvasImagePreviewWidth,
} from './canvas-image-preview.ts';

/**
 * The longer side counts: 300 × 1 × 2 = 600 needed pixels, times 1.15 is 690, so 1024 is the first
 * width that fits.
 */
const node = { cssWidth: 300, cssHeight: 200, zoom: 1, devicePixelRatio: 2 };

test.each([
  { shown: node, width: 1024 },
  { shown: { ...node, selected: true }, width: 1024 },
  { shown: { ...node, zoom: 0.5, devicePixelRatio: 1 }, width: 256 },
  { shown: { ...node, zoom: 1.5 }, width: null },
  { shown: { ...node, zoom: 1.49, devicePixelRatio: 1 }, width: 1024 },
  { shown: { ...node, cssHeight: Number.NaN }, width: null },
  { shown: { ...node, zoom: 0 }, width: null },
  { shown: { ...node, cssWidth: -300, zoom: -1 }, width: null },
])('$shown is shown with $width pixels', ({ shown, width }) => {
  expect(chooseCanvasImagePreviewWidth(shown)).toBe(width);
});

// 111.3 × 1.15 is just below 128, 111.4 × 1.15 just above. With 1024 shown, a need of 400 keeps
// it, because that is at least 0.7 × 512 = 358.4; 350 is less and drops to 512.
test.each<{ need: number; previousWidth?: CanvasImagePreviewWidth; width: number | null }>([
  { need: 111.3, width: 128 },
  { need: 111.4, width: 256 },
  { need: 890, width: 1024 },
  { need: 891, width: 2048 },
  { need: 1740.8, width: 2048 },
  { need: 1741, width: null },
  { need: 400, previousWidth: 1024, width: 1024 },
  { need: 350, previousWidth: 1024, width: 512 },
  { need: 450, previousWidth: 512, width: 1024 },
])('$need pixels after $previousWidth take $width', ({ need, previousWidth, width }) => {
  // Height, zoom and the default pixel ratio are all 1, so `cssWidth` alone is the need.
  const shown = { cssWidth: need, cssHeight: 1, zoom: 1, previousWidth };
  expect(chooseCanvasImagePreviewWidth(shown)).toBe(width);
});

test.each([
  ['0128', 128],
  ['100', null],
  ['512px', null],
  [512, null],
  ['', null],
  [['512', '512'], null],
])('the query value %j means %j', (value, width) => {
  expect(parseCanvasImagePreviewWidth(value)).toBe(width);
});

test.each([
  ['/library/images/a.png', '/library/images/a.png?canvasPreview=256'],
  [
    'app://library/assets/Style/1/a.png?t=5',
    'app://library/assets/Style/1/a.png?t=5&canvasPreview=256',
  ],
  ['library/images/a.png', 'library/images/a.png?canvasPreview=256'],
  ['/library/videos/v.mp4', '/library/videos/v.mp4'],
  ['//library/images/a.png', '//library/images/a.png'],
  ['data:image/png;base64,AA', 'data:image/png;base64,AA'],
])('%s asks for its preview as %s', (url, expected) => {
  expect(appendCanvasImagePreview(url, 256)).toBe(expected);
  // Without a width even a library address stays as it is.
  expect(appendCanvasImagePreview(url, null)).toBe(url);
});
