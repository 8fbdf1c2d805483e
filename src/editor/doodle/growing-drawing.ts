import { shallow } from 'zustand/shallow';
import type { Size } from '../model/geometry.ts';
import type { Box } from './hit-tests.ts';

interface Painting<Item> {
  /** The picture's size at 100 %, and how many canvas pixels are drawn for each of its pixels. */
  size: Size;
  pixelRatio: number;
  items: readonly Item[];
  /** Other values that the drawing depends on. When one changes, everything is drawn again. */
  dependencies: readonly unknown[];
  drawGround?(context: CanvasRenderingContext2D): void;
  drawItem(context: CanvasRenderingContext2D, item: Item): void;
  /**
   * Draws only what was added to the last item, and answers whether that was possible. With this, the
   * last item has a canvas of its own.
   */
  drawGrowth?(context: CanvasRenderingContext2D, item: Item, before: Item): boolean;
  /**
   * The box, in pixels of the picture, in which the drawing changes when items are removed and added.
   * Undefined means everywhere.
   */
  changedArea?(removed: readonly Item[], added: readonly Item[]): Box | undefined;
  /** Whether some of the item may be in the box. */
  isIn?(item: Item, area: Box): boolean;
  /** Draws on top of the items. It is repeated when a value of `over` changes. */
  drawOver?(context: CanvasRenderingContext2D): void;
  over?: readonly unknown[];
}

/**
 * Draws a list of items on a canvas. While only the last item grows, the ones below are not drawn again;
 * when some of those change, only the part of the picture that they cover is.
 * When a crash of the graphics process has emptied the canvases, `requestRedraw` is called.
 */
export function createGrowingDrawing<Item>(canvas: HTMLCanvasElement, requestRedraw: () => void) {
  // Drawn by the processor, since otherwise the window waits for the graphics card in each frame.
  const contextOf = (one: HTMLCanvasElement) => one.getContext('2d', { willReadFrequently: true });
  const context = contextOf(canvas);
  const below = contextOf(document.createElement('canvas'));
  const growing = contextOf(document.createElement('canvas'));
  /** The item on the canvas `growing`, as far as it is drawn. */
  let grown: Item | undefined;
  let drawnBelow: readonly Item[] = [];
  let drawnUnder: readonly unknown[] = [];
  let drawnLast: readonly unknown[] = [];
  for (const emptied of [canvas, below?.canvas, growing?.canvas]) {
    emptied?.addEventListener('contextrestored', () => {
      drawnUnder = drawnLast = [];
      grown = undefined;
      requestRedraw();
    });
  }

  return ({ size, pixelRatio, items, dependencies, over = [], ...draw }: Painting<Item>) => {
    if (!context || !below || !growing) return;
    const width = Math.max(1, Math.round(size.width * pixelRatio));
    const height = Math.max(1, Math.round(size.height * pixelRatio));
    const under = [width, height, ...dependencies];
    // Other changes in the editor call this too, and drawing without need would make the window repaint.
    const last = [...under, ...items, ...over];
    if (shallow(last, drawnLast)) return;
    drawnLast = last;
    for (const { canvas } of [context, below, growing]) {
      if (canvas.width === width && canvas.height === height) continue;
      canvas.width = width;
      canvas.height = height;
      grown = undefined;
    }
    const start = (context: CanvasRenderingContext2D) => {
      context.setTransform(1, 0, 0, 1, 0, 0);
      context.clearRect(0, 0, width, height);
      context.scale(width / size.width, height / size.height);
    };

    const all = items.slice(0, -1);
    const hasSameGround = shallow(under, drawnUnder);
    const isLonger = hasSameGround && drawnBelow.every((item, at) => item === all[at]);
    const changes = hasSameGround && !isLonger ? changesBetween(drawnBelow, all) : undefined;
    const area = changes && draw.changedArea?.(changes.removed, changes.added);
    if (isLonger) {
      for (const item of all.slice(drawnBelow.length)) {
        if (item === grown) below.drawImage(growing.canvas, 0, 0, size.width, size.height);
        else draw.drawItem(below, item);
      }
    } else if (area) {
      below.save();
      clipToPixels(below, area, width / size.width, height / size.height);
      start(below);
      draw.drawGround?.(below);
      for (const item of all) if (draw.isIn?.(item, area) !== false) draw.drawItem(below, item);
      below.restore();
    } else {
      start(below);
      draw.drawGround?.(below);
      for (const item of all) draw.drawItem(below, item);
    }
    [drawnBelow, drawnUnder] = [all, under];

    start(context);
    context.drawImage(below.canvas, 0, 0, size.width, size.height);
    for (const item of items.slice(-1)) {
      if (draw.drawGrowth) {
        if (grown === undefined || !draw.drawGrowth(growing, item, grown)) {
          start(growing);
          draw.drawItem(growing, item);
        }
        grown = item;
        context.drawImage(growing.canvas, 0, 0, size.width, size.height);
      } else draw.drawItem(context, item);
    }
    draw.drawOver?.(context);
  };
}

/** The items that only one of the lists has. Undefined when the others have changed their order. */
function changesBetween<Item>(before: readonly Item[], after: readonly Item[]) {
  const [known, left] = [new Set(before), new Set(after)];
  const stayed = before.filter((item) => left.has(item));
  const isInOrder = shallow(
    stayed,
    after.filter((item) => known.has(item)),
  );
  if (!isInOrder) return undefined;
  return {
    removed: before.filter((item) => !left.has(item)),
    added: after.filter((item) => !known.has(item)),
  };
}

/** Keeps the following drawing inside the area, rounded to whole pixels so that no seam is seen. */
function clipToPixels(context: CanvasRenderingContext2D, area: Box, across: number, down: number) {
  const left = Math.floor(area.left * across);
  const top = Math.floor(area.top * down);
  const right = Math.ceil(area.right * across);
  const bottom = Math.ceil(area.bottom * down);
  context.setTransform(1, 0, 0, 1, 0, 0);
  context.beginPath();
  context.rect(left, top, right - left, bottom - top);
  context.clip();
}
