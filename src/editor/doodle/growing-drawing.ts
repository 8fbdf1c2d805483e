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
  if (!context || !below || !growing) return () => {};
  const contexts = [context, below, growing];
  /** The item on the canvas `growing`, as far as it is drawn. */
  let grown: Item | undefined;
  let drawnBelow: readonly Item[] = [];
  let drawnUnder: readonly unknown[] = [];
  let drawnLast: readonly unknown[] = [];
  for (const { canvas } of contexts) {
    canvas.addEventListener('contextrestored', () => {
      drawnUnder = drawnLast = [];
      grown = undefined;
      requestRedraw();
    });
  }

  function setSize(width: number, height: number) {
    for (const { canvas } of contexts) {
      if (canvas.width === width && canvas.height === height) continue;
      canvas.width = width;
      canvas.height = height;
      grown = undefined;
    }
  }

  const clear = (one: CanvasRenderingContext2D, { width, height }: Size) => {
    one.setTransform(1, 0, 0, 1, 0, 0);
    one.clearRect(0, 0, canvas.width, canvas.height);
    one.scale(canvas.width / width, canvas.height / height);
  };

  /** Draws all items but the last one. Those that are there and haven't changed stay. */
  const drawBelow = (items: readonly Item[], hasSameGround: boolean, painting: Painting<Item>) => {
    const { size } = painting;
    if (hasSameGround && drawnBelow.every((item, at) => item === items[at])) {
      for (const item of items.slice(drawnBelow.length)) {
        if (item === grown) below.drawImage(growing.canvas, 0, 0, size.width, size.height);
        else painting.drawItem(below, item);
      }
      return;
    }
    const changes = hasSameGround ? changesBetween(drawnBelow, items) : undefined;
    const area = changes && painting.changedArea?.(changes.removed, changes.added);
    if (area) {
      below.save();
      clipToPixels(below, area, canvas.width / size.width, canvas.height / size.height);
    }
    clear(below, size);
    painting.drawGround?.(below);
    for (const item of items) {
      if (!area || painting.isIn?.(item, area) !== false) painting.drawItem(below, item);
    }
    if (area) below.restore();
  };

  /** Draws the last item, and only what was added to it if it is growing. */
  const drawLast = (item: Item, { size, drawItem, drawGrowth }: Painting<Item>) => {
    if (!drawGrowth) return drawItem(context, item);
    if (grown === undefined || !drawGrowth(growing, item, grown)) {
      clear(growing, size);
      drawItem(growing, item);
    }
    grown = item;
    context.drawImage(growing.canvas, 0, 0, size.width, size.height);
  };

  return (painting: Painting<Item>) => {
    const { size, pixelRatio, items, dependencies, over = [] } = painting;
    const width = Math.max(1, Math.round(size.width * pixelRatio));
    const height = Math.max(1, Math.round(size.height * pixelRatio));
    const under = [width, height, ...dependencies];
    // Other changes in the editor call this too, and drawing without need would make the window repaint.
    const last = [...under, ...items, ...over];
    if (shallow(last, drawnLast)) return;
    drawnLast = last;
    setSize(width, height);
    const all = items.slice(0, -1);
    drawBelow(all, shallow(under, drawnUnder), painting);
    [drawnBelow, drawnUnder] = [all, under];
    clear(context, size);
    context.drawImage(below.canvas, 0, 0, size.width, size.height);
    for (const item of items.slice(-1)) drawLast(item, painting);
    painting.drawOver?.(context);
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
