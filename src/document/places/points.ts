import type { Viewport } from '../../../shared/workflow-node.ts';

declare const space: unique symbol;

interface PointIn<Space> {
  x: number;
  y: number;
  /** Never set. It makes points of the screen and of the canvas different types. */
  readonly [space]?: Space;
}

/** A point in pixels from the canvas element's upper left corner, as pointer events give it. */
export type ScreenPoint = PointIn<'screen'>;

/** A point in the coordinates of the nodes. */
export type CanvasPoint = PointIn<'canvas'>;

export const toCanvas = (point: ScreenPoint, { x, y, zoom }: Viewport): CanvasPoint => ({
  x: (point.x - x) / zoom,
  y: (point.y - y) / zoom,
});

export const toScreen = (point: CanvasPoint, { x, y, zoom }: Viewport): ScreenPoint => ({
  x: x + point.x * zoom,
  y: y + point.y * zoom,
});

/** A rectangle in canvas units, or in those of the screen. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export const toCanvasBox = (box: Box, viewport: Viewport) => convertBox(box, viewport, toCanvas);
export const toScreenBox = (box: Box, viewport: Viewport) => convertBox(box, viewport, toScreen);

function convertBox(
  { left, top, right, bottom }: Box,
  viewport: Viewport,
  convert: typeof toCanvas | typeof toScreen,
): Box {
  const start = convert({ x: left, y: top }, viewport);
  const end = convert({ x: right, y: bottom }, viewport);
  return { left: start.x, top: start.y, right: end.x, bottom: end.y };
}

/** Boxes that only touch count as overlapping. */
export const boxesMeet = (a: Box, b: Box) =>
  a.left <= b.right && a.right >= b.left && a.top <= b.bottom && a.bottom >= b.top;

export const boxHolds = (box: Box, { x, y }: CanvasPoint | ScreenPoint) =>
  x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
