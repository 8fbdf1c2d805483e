/*
 * Calculates crop rectangles as shares of a frame, without keeping any state. An aspect text is
 * resolved to a ratio in pixels, which is then converted to a slope in shares, because the frame
 * is rarely square. Fitting and locked resizing settle the width within its limits and derive the
 * height from it, so the shape can't drift. Without a usable ratio or frame they fall back to free
 * rectangles.
 */
import { clamp } from '../../../shared/clamp.ts';
import { isValidSize, type NormalizedRect, type Size } from './geometry.ts';

/** "free", "original" or a ratio such as "16:9". */
export type CropAspect = string;
export const DEFAULT_CROP_ASPECT = 'original';
export const FULL_CROP_RECT: NormalizedRect = { x: 0, y: 0, width: 1, height: 1 };
export const DEFAULT_CROP_SCALE = 0.56;
/**
 * A share of the frame for each side. With a fixed ratio, the available room takes precedence over
 * it.
 */
export const MIN_CROP_SIZE = 0.06;
const TOLERANCE = 0.0001;

export type CropHandle = 'n' | 's' | 'e' | 'w' | 'nw' | 'ne' | 'sw' | 'se';

/**
 * Words give NaN and a missing part gives 0. Both fail the comparison, as does "0:1", so the
 * result is undefined.
 */
export const parseFixedAspect = (aspect: CropAspect): [number, number] | undefined => {
  const [width = 0, height = 0] = aspect.split(':').map(Number);
  return width > 0 && height > 0 ? [width, height] : undefined;
};

/** Width divided by height; undefined for a free aspect ratio. */
export function resolveAspectRatio(aspect: CropAspect, frame: Size, frameRatio?: number) {
  if (aspect === 'free') return undefined;
  if (aspect === 'original') {
    // A usable `frameRatio` takes precedence over the frame's own shape; any other value falls
    // through to the frame.
    if (frameRatio !== undefined && Number.isFinite(frameRatio) && frameRatio > 0) {
      return frameRatio;
    }
    return isValidSize(frame) ? frame.width / frame.height : undefined;
  }
  const pair = parseFixedAspect(aspect);
  return pair && pair[0] / pair[1];
}

export const aspectToRatioPair = (aspect: CropAspect, { width, height }: Size): [number, number] =>
  parseFixedAspect(aspect) ?? [Math.max(1, width), Math.max(1, height)];

/** The shortest form of the ratio, such as "16:9" for a picture of 1920 × 1080. */
export function reducedAspectString(aspect: CropAspect, size: Size) {
  // The divisor needs whole numbers, so the sides are rounded first. Sides that both round to 0
  // have the divisor 0, which `|| 1` replaces to avoid dividing by it.
  const [width, height] = aspectToRatioPair(aspect, size).map(Math.round) as [number, number];
  const divisor = (a: number, b: number): number => (b === 0 ? a : divisor(b, a % b));
  const common = divisor(width, height) || 1;
  return `${width / common}:${height / common}`;
}

export const rectsNearlyEqual = (a: NormalizedRect, b: NormalizedRect) =>
  (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(a[side] - b[side]) < TOLERANCE);

export function normalizeCropRect(rect: NormalizedRect): NormalizedRect {
  // The size is limited before the position, whose upper limit depends on it: x 0.2 with width 1.4
  // becomes x 0 with width 1.
  const width = clamp(rect.width, MIN_CROP_SIZE, 1);
  const height = clamp(rect.height, MIN_CROP_SIZE, 1);
  return { x: clamp(rect.x, 0, 1 - width), y: clamp(rect.y, 0, 1 - height), width, height };
}

/** The height of a crop with this ratio for each unit of its width, both as shares of the frame. */
function slopeOf(ratio: number | undefined, frame: Size) {
  // For 16:9 in a square frame this is 1 / 1.7778 = 0.5625. NaN stands for a missing ratio or size
  // and becomes undefined below.
  const slope = ratio && isValidSize(frame) ? frame.width / (ratio * frame.height) : Number.NaN;
  return Number.isFinite(slope) && slope > 0 ? slope : undefined;
}

function widthLimits(slope: number, room = 1) {
  // The height is width × slope and must not exceed 1 either, hence 1 / slope. The minimum
  // likewise has to hold for both sides: a slope of 0.25 needs a width of 0.24 for a height of
  // 0.06. It is capped at `widest`, so the lower limit never passes the upper one.
  const widest = Math.min(room, 1, 1 / slope);
  return [Math.min(Math.max(MIN_CROP_SIZE, MIN_CROP_SIZE / slope), widest), widest] as const;
}

/** The crop in another aspect ratio. Its middle and its area stay the same where possible. */
export function fitCropRectToAspect(
  rect: NormalizedRect,
  aspect: CropAspect,
  frame: Size,
  frameRatio?: number,
): NormalizedRect {
  const before = normalizeCropRect(rect);
  const slope = slopeOf(resolveAspectRatio(aspect, frame, frameRatio), frame);
  if (!slope) return before;
  const area = before.width * before.height;
  // The area is width² × slope, which is solved for the width here. An area of 0.32 with slope 1
  // gives 0.5657.
  const width = clamp(Math.sqrt(area / slope), ...widthLimits(slope));
  const height = width * slope;
  return {
    x: clamp(before.x + before.width / 2 - width / 2, 0, 1 - width),
    y: clamp(before.y + before.height / 2 - height / 2, 0, 1 - height),
    width,
    height,
  };
}

export function defaultCropRectForAspect(
  aspect: CropAspect,
  frame: Size,
  scale = DEFAULT_CROP_SCALE,
  frameRatio?: number,
): NormalizedRect {
  const ratio = resolveAspectRatio(aspect, frame, frameRatio);
  if (!ratio || !isValidSize(frame)) return FULL_CROP_RECT;
  const own = frame.width / frame.height;
  const span = aspect === 'original' ? 1 : scale;
  // The side that would reach the frame's edge first gets the whole span, and the other follows
  // from the ratio. For 1:1 in 4000 × 3000 the height is 0.56 and the width 0.75 × 0.56 = 0.42.
  const width = own > ratio ? (ratio / own) * span : span;
  const height = own > ratio ? span : (own / ratio) * span;
  const centred = { x: (1 - width) / 2, y: (1 - height) / 2, width, height };
  return fitCropRectToAspect(centred, aspect, frame, frameRatio);
}

export function resizeCropRectFree(
  { x, y, width, height }: NormalizedRect,
  handle: CropHandle,
  dx: number,
  dy: number,
): NormalizedRect {
  // A corner's name contains two letters, so two of these conditions apply to it. Each edge stops
  // at the frame or at the minimum distance from its opposite edge.
  let [left, right, top, bottom] = [x, x + width, y, y + height];
  if (handle.includes('w')) left = clamp(left + dx, 0, right - MIN_CROP_SIZE);
  if (handle.includes('e')) right = clamp(right + dx, left + MIN_CROP_SIZE, 1);
  if (handle.includes('n')) top = clamp(top + dy, 0, bottom - MIN_CROP_SIZE);
  if (handle.includes('s')) bottom = clamp(bottom + dy, top + MIN_CROP_SIZE, 1);
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** Resizes a crop with a fixed ratio. The opposite side or corner stays in place. */
export function resizeCropRectLocked(
  rect: NormalizedRect,
  handle: CropHandle,
  dx: number,
  dy: number,
  ratio: number,
  frame: Size,
): NormalizedRect {
  const slope = slopeOf(ratio, frame);
  if (!slope) return resizeCropRectFree(rect, handle, dx, dy);
  const [west, east, north, south] = ['w', 'e', 'n', 's'].map((side) => handle.includes(side));
  const wide = rect.width + (west ? -dx : dx);
  const high = rect.height + (north ? -dy : dy);
  // The axis with the larger relative change decides the size, and -1 rules out an axis that the
  // handle doesn't move. From 0.5 × 0.5, a drag by 0.1 and 0.05 compares 0.2 with 0.1, so the
  // width counts.
  const across = west || east ? Math.abs(dx) / Math.max(rect.width, TOLERANCE) : -1;
  const along = north || south ? Math.abs(dy) / Math.max(rect.height, TOLERANCE) : -1;
  const wanted = across >= 0 && across >= along ? wide : high / slope;

  // The anchor is the point that stays in place: the opposite edge, or the middle on an axis that
  // the handle doesn't move.
  const anchorX = rect.x + (west ? rect.width : east ? 0 : rect.width / 2);
  const anchorY = rect.y + (north ? rect.height : south ? 0 : rect.height / 2);
  // A crop that grows around its middle can only reach twice the distance to the nearer edge.
  const roomAt = (anchor: number, before: boolean | undefined, after: boolean | undefined) =>
    before ? anchor : after ? 1 - anchor : 2 * Math.min(anchor, 1 - anchor);
  // The vertical room is divided by the slope to compare it as a width.
  const room = Math.min(roomAt(anchorX, west, east), roomAt(anchorY, north, south) / slope);
  const width = clamp(wanted, ...widthLimits(slope, room));
  const height = width * slope;
  return {
    x: anchorX - (west ? width : east ? 0 : width / 2),
    y: anchorY - (north ? height : south ? 0 : height / 2),
    width,
    height,
  };
}

/**
 * The crop after a drag. `rect` is the crop before the drag, and the distance is measured from its
 * start.
 */
export function applyCropGesture(
  rect: NormalizedRect,
  mode: 'move' | CropHandle,
  dx: number,
  dy: number,
  aspect: CropAspect,
  frame: Size,
  frameRatio?: number,
): NormalizedRect {
  // The size stays as it is, so a crop stops at the frame's edge instead of shrinking.
  if (mode === 'move') {
    const { x, y, width, height } = rect;
    return { ...rect, x: clamp(x + dx, 0, 1 - width), y: clamp(y + dy, 0, 1 - height) };
  }
  const ratio = resolveAspectRatio(aspect, frame, frameRatio);
  return ratio && isValidSize(frame)
    ? resizeCropRectLocked(rect, mode, dx, dy, ratio, frame)
    : resizeCropRectFree(rect, mode, dx, dy);
}
