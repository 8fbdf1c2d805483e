import { shallow } from 'zustand/shallow';
import type { Size } from '../model/geometry.ts';

interface Painting<Item> {
  /** As it is shown at 100 %, and how many pixels are drawn for each of those. */
  size: Size;
  fineness: number;
  items: readonly Item[];
  /** All else that the drawing goes by. */
  circumstances: readonly unknown[];
  drawGround?(context: CanvasRenderingContext2D): void;
  drawItem(context: CanvasRenderingContext2D, item: Item): void;
  /** On top, and all that it goes by. */
  drawOver?(context: CanvasRenderingContext2D): void;
  over?: readonly unknown[];
}

/**
 * While the last item grows, those below it are drawn only once, however many there are. A crash of the
 * graphics empties what was drawn: it is then asked for anew.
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
    // Whatever else moves in the editor asks as well, and the window would have to be drawn anew.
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
