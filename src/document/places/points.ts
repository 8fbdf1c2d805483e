import type { Viewport } from '../../../shared/workflow-node.ts';

declare const space: unique symbol;

interface PointIn<Space> {
  x: number;
  y: number;
  /** Never set: it keeps points of different spaces apart at compile time. */
  readonly [space]?: Space;
}

/** Pixels from the canvas element's top-left corner, as pointer events give them. */
export type ScreenPoint = PointIn<'screen'>;

/** The space in which nodes lie. */
export type CanvasPoint = PointIn<'canvas'>;

export const toCanvas = (point: ScreenPoint, { x, y, zoom }: Viewport): CanvasPoint => ({
  x: (point.x - x) / zoom,
  y: (point.y - y) / zoom,
});

export const toScreen = (point: CanvasPoint, { x, y, zoom }: Viewport): ScreenPoint => ({
  x: x + point.x * zoom,
  y: y + point.y * zoom,
});

/** A rectangle in canvas units. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Touching edges count. */
export const boxesMeet = (a: Box, b: Box) =>
  a.left <= b.right && a.right >= b.left && a.top <= b.bottom && a.bottom >= b.top;

export const boxHolds = (box: Box, { x, y }: CanvasPoint) =>
  x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
