/** Previews fit inside a square of one of these sides, in pixels. */
export const CANVAS_IMAGE_PREVIEW_WIDTHS = [128, 256, 512, 1024, 2048] as const;
/** From this canvas zoom on, the full-size file is shown. */
export const CANVAS_IMAGE_ORIGINAL_ZOOM = 1.5;
export const CANVAS_IMAGE_PREVIEW_PARAM = 'canvasPreview';

export type CanvasImagePreviewWidth = (typeof CANVAS_IMAGE_PREVIEW_WIDTHS)[number];

const LARGEST_WIDTH = 2048;
/** A preview is chosen with this much to spare, so that it stays sharp while the zoom changes. */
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

/** Only pictures of the library have previews. */
export const canUseCanvasImagePreview = (url: unknown): url is string =>
  typeof url === 'string' && PREVIEW_URL.test(url);

export function appendCanvasImagePreview(url: string, width?: number | null): string {
  if (!width || !canUseCanvasImagePreview(url)) return url;
  return `${url}${url.includes('?') ? '&' : '?'}${CANVAS_IMAGE_PREVIEW_PARAM}=${width}`;
}

interface ShownImage {
  /** Size of the image at zoom 1, in CSS pixels. */
  cssWidth: number;
  cssHeight: number;
  zoom: number;
  devicePixelRatio?: number;
  selected?: boolean;
  /** The last answer for the same image. */
  previousWidth?: CanvasImagePreviewWidth | null;
}

/** The preview that looks sharp on the screen, or null for the full-size file. */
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

  // Small changes of the zoom keep the picture that is already there.
  const isEnough = target > previousWidth && need <= MOST_USED * previousWidth;
  const isNearlyNeeded = target < previousWidth && need >= LEAST_USED * target;
  return isEnough || isNearlyNeeded ? previousWidth : target;
}
