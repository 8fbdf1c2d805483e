import { shallow } from 'zustand/shallow';
import type { Size } from '../model/geometry.ts';

interface Painting<Item> {
  /** The picture's size at 100 %, and how many canvas pixels are drawn for each of its pixels. */
  size: Size;
  fineness: number;
  items: readonly Item[];
  /** Other values that the drawing depends on. A change draws everything again. */
  circumstances: readonly unknown[];
  drawGround?(context: CanvasRenderingContext2D): void;
  drawItem(context: CanvasRenderingContext2D, item: Item): void;
  /** Draws on top of the items. It is repeated when a value of `over` changes. */
  drawOver?(context: CanvasRenderingContext2D): void;
  over?: readonly unknown[];
}

/**
 * Draws a list of items on a canvas. While only the last item grows, the ones below are not drawn again.
 * A crash of the graphics process empties the canvases; then `askAnew` is called.
 */
export function createGrowingDrawing<Item>(canvas: HTMLCanvasElement, askAnew: () => void) {
  const context = canvas.getContext('2d');
  const below = document.createElement('canvas').getContext('2d');
  let drawnBelow: readonly Item[] = [];
  let drawnUnder: readonly unknown[] = [];
  let drawnLast: readonly unknown[] = [];
  for (const emptied of [canvas, below?.canvas]) {
    emptied?.addEventListener('contextrestored', () => {
      drawnUnder = drawnLast = [];
      askAnew();
    });
  }

  return ({ size, fineness, items, circumstances, over = [], ...draw }: Painting<Item>) => {
    if (!context || !below) return;
    const width = Math.max(1, Math.round(size.width * fineness));
    const height = Math.max(1, Math.round(size.height * fineness));
    const under = [width, height, ...circumstances];
    // Other changes in the editor call this too, and drawing without need would make the window repaint.
    const last = [...under, items, ...over];
    if (shallow(last, drawnLast)) return;
    drawnLast = last;
    for (const { canvas } of [context, below]) {
      if (canvas.width !== width) canvas.width = width;
      if (canvas.height !== height) canvas.height = height;
    }
    const start = (context: CanvasRenderingContext2D) => {
      context.setTransform(1, 0, 0, 1, 0, 0);
      context.clearRect(0, 0, width, height);
      context.scale(width / size.width, height / size.height);
    };

    const isStillRight =
      shallow(under, drawnUnder) && drawnBelow.every((item, at) => item === items[at]);
    const all = items.slice(0, -1);
    if (!isStillRight || drawnBelow.length > all.length) {
      start(below);
      draw.drawGround?.(below);
      drawnBelow = [];
    }
    for (const item of all.slice(drawnBelow.length)) draw.drawItem(below, item);
    [drawnBelow, drawnUnder] = [all, under];

    start(context);
    context.drawImage(below.canvas, 0, 0, size.width, size.height);
    for (const item of items.slice(-1)) draw.drawItem(context, item);
    draw.drawOver?.(context);
  };
}
