import { clamp } from '../../../shared/clamp.ts';
import { getImageEffectsUniforms } from '../../../shared/image-edit-effects.ts';
import { drawDoodleObject, drawPixelErasures } from '../doodle/draw-doodles.ts';
import { parseFixedAspect } from '../model/crop-rect.ts';
import { loadEditImage } from '../model/edit-image.ts';
import { coverScale, isValidSize, rotatedBounds, type Size } from '../model/geometry.ts';
import type { CropRegion, EditSnapshot } from '../model/snapshot.ts';
import { openPicture, renderPng } from './effects.ts';

/** The longest side of the picture that a service gets. */
export const MAX_OUTPUT_LONG_SIDE = 1800;
/** A picture that isn't longer is always saved with all its pixels. */
const KEPT_LONG_SIDE = 6000;
/** A longer one is scaled down to these: more would take too long, and too much memory. */
const MAX_SAVED_PIXELS = 27_000_000;
/** The longest side that the graphics processors of ordinary computers can draw. */
const MAX_DRAWN_SIDE = 8192;

interface EditedCrop {
  imageUrl: string;
  snapshot: EditSnapshot;
  crop?: CropRegion;
  /** The size at which the whole picture was last shown. Sharpening depends on it. */
  shownSize: Size;
  /** The limit for the output's longer side, if it isn't that of a saved picture. */
  longestSide?: number | undefined;
}

/** Renders one crop as a PNG, as it was shown in the editor. */
export async function renderEditedCrop({
  imageUrl,
  snapshot,
  crop = snapshot.crops[0] as CropRegion,
  shownSize,
  longestSide,
}: EditedCrop) {
  const { naturalWidth, naturalHeight } = await loadEditImage(imageUrl);
  const natural = { width: naturalWidth, height: naturalHeight };
  if (!isValidSize(natural)) throw new Error('Image dimensions were unavailable.');

  const { size, toCanvas } = placeCrop(natural, snapshot, crop, longestSide);
  const { part, size: partSize } = neededPart(natural, toCanvas, size, shownSize);
  return renderPng({
    part,
    size: partSize,
    shownSize: isValidSize(shownSize) ? shownSize : natural,
    picture: await openPicture(imageUrl),
    values: getImageEffectsUniforms(snapshot.effects),
    composition: {
      size,
      transform: toCanvas
        .translate(part.x * natural.width, part.y * natural.height)
        .scale(
          (part.width * natural.width) / partSize.width,
          (part.height * natural.height) / partSize.height,
        ),
      radius: clamp(crop.cornerRadius, 0, 0.5) * Math.min(size.width, size.height),
      ...drawLayers(natural, snapshot, size, toCanvas),
    },
  });
}

/** The worker has no fonts, so the drawings are rendered here in the window. */
function drawLayers(
  { width, height }: Size,
  { pixelEraseStrokes, doodleObjects }: EditSnapshot,
  size: Size,
  toCanvas: DOMMatrix,
) {
  function drawLayer(draw: (context: OffscreenCanvasRenderingContext2D) => void) {
    const canvas = new OffscreenCanvas(size.width, size.height);
    const context = canvas.getContext('2d', { willReadFrequently: true });
    if (!context) throw new Error('Canvas is unavailable.');
    context.setTransform(toCanvas);
    draw(context);
    return canvas.transferToImageBitmap();
  }
  return {
    mask:
      pixelEraseStrokes.length > 0
        ? drawLayer((context) => {
            context.resetTransform();
            context.fillRect(0, 0, size.width, size.height);
            context.setTransform(toCanvas);
            drawPixelErasures(context, pixelEraseStrokes, width, height);
          })
        : undefined,
    drawing:
      doodleObjects.length > 0
        ? drawLayer((context) => {
            for (const object of doodleObjects) drawDoodleObject(context, object, width, height);
          })
        : undefined,
  };
}

/** The size of a crop without any limit. */
export const fullSizeOf = (natural: Size, snapshot: EditSnapshot, crop: CropRegion) =>
  placeCrop(natural, snapshot, crop, Number.POSITIVE_INFINITY).size;

/** Says how a crop has lost pixels, if it is too large to be saved with all of them. */
export function describeLoss(
  natural: Size,
  snapshot: EditSnapshot,
  crop: CropRegion,
  longestSide?: number,
) {
  const { size, toCanvas } = placeCrop(natural, snapshot, crop, longestSide);
  const fullSize = fullSizeOf(natural, snapshot, crop);
  const saved = Math.max(size.width, size.height);
  const full = Math.max(fullSize.width, fullSize.height);
  // A straightened picture is enlarged to fill its frame, and may still have all its pixels.
  const isReduced = saved < full && Math.hypot(toCanvas.a, toCanvas.b) < 1;
  return isReduced ? `Saved with ${saved} instead of ${full} pixels.` : undefined;
}

/** The output size of a crop, and the matrix that moves the picture's pixels into it. */
function placeCrop(
  natural: Size,
  snapshot: EditSnapshot,
  { rect, aspect }: CropRegion,
  longestSide?: number,
) {
  const { rotation, straighten, flipHorizontal, flipVertical } = snapshot;
  const frame = rotatedBounds(natural, rotation);
  const cover = coverScale(natural, frame, rotation + straighten);
  const part = { width: clamp(rect.width, 0, 1), height: clamp(rect.height, 0, 1) };
  const left = clamp(rect.x, 0, 1 - part.width) * frame.width;
  const top = clamp(rect.y, 0, 1 - part.height) * frame.height;
  const width = Math.max(1, part.width * frame.width);
  const height = Math.max(1, part.height * frame.height);
  const size = outputSize({ width, height }, aspect, longestSide);
  const toCanvas = new DOMMatrix()
    .scale(size.width / width, size.height / height)
    .translate(frame.width / 2 - left, frame.height / 2 - top)
    .rotate(rotation + straighten)
    .scale(flipHorizontal ? -cover : cover, flipVertical ? -cover : cover)
    .translate(-natural.width / 2, -natural.height / 2);
  return { size, toCanvas };
}

/** The limit for the longer side of a saved picture of this shape. */
function longestSavedSide({ width, height }: Size) {
  const ratio = Math.max(width / height, height / width);
  return clamp(Math.sqrt(MAX_SAVED_PIXELS * ratio), KEPT_LONG_SIDE, MAX_DRAWN_SIDE);
}

/**
 * The size of the new picture. It is never enlarged, and a fixed ratio gives whole multiples of its
 * numbers.
 */
function outputSize(full: Size, aspect: string, longestSide = longestSavedSide(full)): Size {
  const { width, height } = full;
  const scale = Math.min(1, longestSide / Math.max(width, height));
  const [across, down] = parseFixedAspect(aspect) ?? [0, 0];
  // The small addition keeps a rounding error from costing a whole step.
  const steps = Math.floor(Math.min((width * scale) / across, (height * scale) / down) + 1e-6);
  return across && steps >= 1
    ? { width: across * steps, height: down * steps }
    : {
        width: Math.max(1, Math.round(width * scale)),
        height: Math.max(1, Math.round(height * scale)),
      };
}

/** How far the effects look around a pixel, in pixels of the picture as it is shown. */
const REACH = 8;

/**
 * The part of the picture that the crop needs, and the resolution to render it in: no finer than the
 * output.
 */
function neededPart(natural: Size, toCanvas: DOMMatrix, size: Size, shown: Size) {
  const toPicture = toCanvas.inverse();
  const corners = [
    new DOMPoint(0, 0),
    new DOMPoint(size.width, 0),
    new DOMPoint(0, size.height),
    new DOMPoint(size.width, size.height),
  ].map((corner) => corner.matrixTransform(toPicture));
  const { a, b, c, d } = toCanvas;
  const along = (
    places: number[],
    length: number,
    scale: number,
    step: number,
  ): [start: number, length: number, pixels: number] => {
    const fineness = Math.min(1, scale);
    // The margin is made of whole pixels: otherwise all pixels would be resampled and slightly blurred.
    const margin = Math.ceil(REACH * step * fineness) / fineness;
    let start = Math.max(0, Math.min(...places) - margin);
    let end = Math.min(length, Math.max(...places) + margin);
    if (fineness === 1) [start, end] = [Math.floor(start), Math.ceil(end)];
    return [
      start / length,
      (end - start) / length,
      // With its margin, the part can be longer than the output.
      clamp(Math.round((end - start) * fineness), 1, MAX_DRAWN_SIDE),
    ];
  };
  const stepX = isValidSize(shown) ? natural.width / shown.width : 1;
  const stepY = isValidSize(shown) ? natural.height / shown.height : 1;
  const [x, width, columns] = along(
    corners.map((p) => p.x),
    natural.width,
    Math.hypot(a, b),
    stepX,
  );
  const [y, height, rows] = along(
    corners.map((p) => p.y),
    natural.height,
    Math.hypot(c, d),
    stepY,
  );
  return { part: { x, y, width, height }, size: { width: columns, height: rows } };
}
