/*
 * Keeps two canvases in step with three stores: the edit session, the view and the drawing tools.
 * A change in one of them requests a single frame, and that frame reads all three afresh, so
 * nothing is passed along with the change. Objects are recognised by identity from frame to frame,
 * which is why a half transparent object is a lasting copy and not a new one each time. Places are
 * shares of the picture and become display pixels only while drawing.
 */
import type { Editor } from '../editor-context.tsx';
import type { DoodleObject, DoodleStroke } from '../model/doodles.ts';
import { isValidSize } from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';
import { changedArea, isInArea } from './changed-area.ts';
import { doodlesOf } from './doodle-state.ts';
import { drawDoodleObject, drawPixelErasures, drawStrokeGrowth } from './draw-doodles.ts';
import { createGrowingDrawing } from './growing-drawing.ts';

const MOST_PIXELS_ACROSS = 4096;

/** Copies of the objects that the eraser will delete, which are drawn half transparent. */
const faintCopies = new WeakMap<DoodleObject, DoodleObject>();
/**
 * Holds copies only, so an original is drawn in full again as soon as its id is no longer pending.
 */
const faint = new WeakSet<DoodleObject>();

/**
 * Returns the same copy for the same object each time, so that an unchanged faint object does not
 * look like a new one in the next frame.
 */
function faintCopy(object: DoodleObject) {
  const copy = faintCopies.get(object) ?? { ...object };
  faintCopies.set(object, copy);
  faint.add(copy);
  return copy;
}

/**
 * Draws two canvases after each change: the picture without its erased parts, and the drawings on it.
 */
export function startDoodleOverlay(
  holes: HTMLCanvasElement,
  drawing: HTMLCanvasElement,
  editor: Editor,
) {
  const { session, view } = editor;
  const doodles = doodlesOf(editor);
  const paintHoles = createGrowingDrawing<DoodleStroke>(holes, update);
  const paintDrawing = createGrowingDrawing<DoodleObject>(drawing, update);
  let pixelRatio = 1;

  let frame = 0;
  // Several changes before the next frame replace each other's request and cause one drawing.
  function update() {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(drawDoodleOverlay);
  }

  function drawDoodleOverlay() {
    const { displaySize, viewScale, motion, previewCanvas, renderCount } = view.getState();
    if (!isValidSize(displaySize)) return;
    const { width, height } = displaySize;
    const { doodleObjects, pixelEraseStrokes } = session.store.getState().snapshot;
    const { textEdit, pendingEraseIds, lasso, eraserTrail, settings } = doodles.getState();
    const isAnythingOver = lasso.length + eraserTrail.length > 0;
    // Once zooming has ended, the drawings are drawn at the screen's resolution.
    if (motion === 'still') {
      // Zoomed out, the scale counts as 1. The longer side is limited too: 800 pixels at a device
      // ratio of 2 and a scale of 3 want 6, but get 4096 / 800 = 5.12. While the view moves, the
      // last ratio is kept.
      const wanted = devicePixelRatio * Math.max(1, viewScale);
      pixelRatio = Math.min(wanted, MOST_PIXELS_ACROSS / Math.max(width, height));
    }

    if (pixelEraseStrokes.length > 0) {
      paintHoles({
        size: displaySize,
        pixelRatio,
        items: pixelEraseStrokes,
        dependencies: [previewCanvas, renderCount],
        drawGround(context) {
          context.imageSmoothingQuality = 'high';
          if (previewCanvas && renderCount) context.drawImage(previewCanvas, 0, 0, width, height);
        },
        drawItem: (context, stroke) => drawPixelErasures(context, [stroke], width, height),
      });
    }
    paintDrawing({
      size: displaySize,
      pixelRatio,
      items: doodleObjects
        // An open text is shown by its field.
        .filter(({ id }) => id !== textEdit?.id)
        .map((object) => (pendingEraseIds.includes(object.id) ? faintCopy(object) : object)),
      dependencies: [],
      drawItem(context, object) {
        // With an alpha below 1, a stroke is filled as one path, so it does not get denser where
        // it crosses itself.
        context.globalAlpha = faint.has(object) ? 0.5 : 1;
        drawDoodleObject(context, object, width, height);
        context.globalAlpha = 1;
      },
      // A faint copy has the same id, colour and points as its original. drawStrokeGrowth would
      // find nothing to add and answer true, and the object would keep its old opacity.
      drawGrowth: (context, object, before) =>
        !faint.has(object) &&
        !faint.has(before) &&
        drawStrokeGrowth(context, object, before, displaySize),
      changedArea: (removed, added) => changedArea(removed, added, displaySize),
      isIn: (object, area) => isInArea(object, area, displaySize),
      over: [lasso, eraserTrail, isAnythingOver && viewScale],
      drawOver(context) {
        const place = ({ x, y }: Point): Point => ({ x: x * width, y: y * height });
        // Widths are divided by the view's scale, so they look the same at any zoom: at a scale of
        // 2, the lasso's line of 1.5 is drawn 0.75 wide.
        drawLasso(context, lasso.map(place), viewScale);
        drawTrail(context, eraserTrail.map(place), settings.vectorEraserSize / viewScale);
      },
    });
  }

  const subscriptions = [session.store, view, doodles].map((store) => store.subscribe(update));
  update();
  return () => {
    // A frame that is still waiting would otherwise draw after the end.
    cancelAnimationFrame(frame);
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

function drawLasso(context: CanvasRenderingContext2D, points: readonly Point[], scale: number) {
  context.save();
  context.beginPath();
  for (const { x, y } of points) context.lineTo(x, y);
  context.strokeStyle = '#60a5fa';
  context.lineWidth = 1.5 / scale;
  context.setLineDash([5 / scale, 5 / scale]);
  context.stroke();
  context.restore();
}

/** Draws the eraser's trail, which gets thinner and fainter towards its end. */
function drawTrail(context: CanvasRenderingContext2D, trail: readonly Point[], thickness: number) {
  // The newest position is the last one.
  const head = trail.at(-1);
  if (!head) return;
  context.save();
  context.strokeStyle = context.fillStyle = '#fff';
  context.lineCap = 'round';
  trail.slice(1).forEach(({ x, y }, index) => {
    const before = trail[index] as Point;
    // Shares of the way from the tail to the head. With three positions, the first piece goes from
    // 0 to 0.5 and gets alpha 0.31 and 0.325 of the thickness; the second gets 0.5 and 0.825. A
    // single position has no pieces, so nothing is divided by zero.
    const [start, end] = [index, index + 1].map((at) => at / (trail.length - 1)) as [
      number,
      number,
    ];
    context.globalAlpha = 0.12 + 0.38 * end;
    context.lineWidth = thickness * (0.35 * start + 0.65 * end);
    context.beginPath();
    context.moveTo(before.x, before.y);
    context.lineTo(x, y);
    context.stroke();
  });
  context.globalAlpha = 0.15;
  context.beginPath();
  context.arc(head.x, head.y, thickness / 2, 0, 2 * Math.PI);
  context.fill();
  context.restore();
}
