/** The sizes of previews: the longest side that a preview may have, in pixels. */
export const CANVAS_IMAGE_PREVIEW_WIDTHS = [128, 256, 512, 1024, 2048] as const;
/** From this canvas zoom on, the full-size file is shown. */
export const CANVAS_IMAGE_ORIGINAL_ZOOM = 1.5;
export const CANVAS_IMAGE_PREVIEW_PARAM = 'canvasPreview';

export type CanvasImagePreviewWidth = (typeof CANVAS_IMAGE_PREVIEW_WIDTHS)[number];

const LARGEST_WIDTH = 2048;
/**
 * A preview has this many times the needed pixels, so that it stays sharp during small changes of
 * the zoom.
 */
const SPARE = 1.15;
const SELECTED_SPARE = 1.35;
const MOST_USED = 0.85;
const LEAST_USED = 0.7;

const PREVIEW_URL = /^(?:(?:app:\/)?\/)?library\/(?:images|assets)\//;

const findWidth = (fits: (width: CanvasImagePreviewWidth) => boolean) =>
  CANVAS_IMAGE_PREVIEW_WIDTHS.find(fits) ?? null;

export const parseCanvasImagePreviewWidth = (value: unknown) =>
  typeof value === 'string' && /^\d+$/.test(value)
    ? findWidth((width) => width === Number(value))
    : null;

/** Whether the address is a picture of the library. Only these have previews. */
export const canUseCanvasImagePreview = (url: unknown): url is string =>
  typeof url === 'string' && PREVIEW_URL.test(url);

export function appendCanvasImagePreview(url: string, width?: number | null): string {
  if (!width || !canUseCanvasImagePreview(url)) return url;
  return `${url}${url.includes('?') ? '&' : '?'}${CANVAS_IMAGE_PREVIEW_PARAM}=${width}`;
}

interface ShownImage {
  /** The size of the image at zoom 1, in CSS pixels. */
  cssWidth: number;
  cssHeight: number;
  zoom: number;
  devicePixelRatio?: number;
  selected?: boolean;
  /** The width that was chosen last for the same image. */
  previousWidth?: CanvasImagePreviewWidth | null;
}

/** The width of the preview that looks sharp on the screen, or null for the original file. */
export function chooseCanvasImagePreviewWidth({
  cssWidth,
  cssHeight,
  zoom,
  devicePixelRatio = 1,
  selected = false,
  previousWidth,
}: ShownImage): CanvasImagePreviewWidth | null {
  const size = Math.max(cssWidth, cssHeight);
  const isMeasured = [size, zoom, devicePixelRatio].every((value) => value > 0);
  if (!isMeasured || zoom >= CANVAS_IMAGE_ORIGINAL_ZOOM) return null;

  const need = size * zoom * devicePixelRatio * (selected ? SELECTED_SPARE : 1);
  if (need > MOST_USED * LARGEST_WIDTH) return null;
  const target = findWidth((width) => width >= SPARE * need);
  if (!previousWidth || !target) return target;

  // Keep the current preview during small changes of the zoom, so that pictures don't reload all
  // the time.
  const isEnough = target > previousWidth && need <= MOST_USED * previousWidth;
  const isNearlyNeeded = target < previousWidth && need >= LEAST_USED * target;
  return isEnough || isNearlyNeeded ? previousWidth : target;
}
