import { clamp } from '../../../shared/clamp.ts';

/** All angles in the editor are in degrees, clockwise. */

export interface Size {
  width: number;
  height: number;
}

/** A rectangle in shares of something's width and height, from 0 to 1. */
export interface NormalizedRect extends Size {
  x: number;
  y: number;
}

const NOTHING: Size = { width: 0, height: 0 };
const radians = (degrees: number) => (degrees * Math.PI) / 180;
const turnOf = (degrees: number) => ({
  cos: Math.abs(Math.cos(radians(degrees))),
  sin: Math.abs(Math.sin(radians(degrees))),
});

export const normalizeAngle = (degrees: number) => ((degrees % 360) + 360) % 360;

export const isValidSize = ({ width, height }: Size) =>
  Number.isFinite(width) && Number.isFinite(height) && width > 0 && height > 0;

/** The size of the box around a turned picture. */
export function rotatedBounds(size: Size, degrees: number): Size {
  if (!isValidSize(size)) return NOTHING;
  const { cos, sin } = turnOf(degrees);
  const { width, height } = size;
  return { width: width * cos + height * sin, height: width * sin + height * cos };
}

export function rotatedAspectRatio(size: Size, degrees: number) {
  const bounds = rotatedBounds(size, degrees);
  return isValidSize(bounds) ? bounds.width / bounds.height : undefined;
}

/** How much a turned picture has to be enlarged so that its frame has no empty corners. */
export function coverScale(image: Size, frame: Size, degrees: number) {
  if (!isValidSize(image) || !isValidSize(frame)) return 1;
  const { cos, sin } = turnOf(degrees);
  return Math.max(
    1,
    (frame.width * cos + frame.height * sin) / image.width,
    (frame.width * sin + frame.height * cos) / image.height,
  );
}

/** The largest size of a picture that fits into the area once it is turned. */
export function fitSizeInArea(size: Size, area: Size, degrees: number): Size {
  if (!isValidSize(size) || !isValidSize(area)) return NOTHING;
  const bounds = rotatedBounds(size, degrees);
  const scale = Math.min(area.width / bounds.width, area.height / bounds.height);
  return { width: size.width * scale, height: size.height * scale };
}

export const MIN_ZOOM_PERCENT = 100;
export const MAX_ZOOM_PERCENT = 300;

export interface ZoomLayout {
  imageWidth: number;
  imageHeight: number;
  /** The visible part of the enlarged picture, in pixels. */
  contentWidth: number;
  contentHeight: number;
  maxPanX: number;
  maxPanY: number;
}

export function computeZoomLayout(frame: Size, stage: Size, zoomPercent: number): ZoomLayout {
  const zoom = clamp(zoomPercent, MIN_ZOOM_PERCENT, MAX_ZOOM_PERCENT) / 100;
  const imageWidth = Math.max(0, frame.width * zoom);
  const imageHeight = Math.max(0, frame.height * zoom);
  const contentWidth = Math.min(Math.max(0, stage.width), imageWidth);
  const contentHeight = Math.min(Math.max(0, stage.height), imageHeight);
  return {
    imageWidth,
    imageHeight,
    contentWidth,
    contentHeight,
    maxPanX: Math.max(0, (imageWidth - contentWidth) / 2),
    maxPanY: Math.max(0, (imageHeight - contentHeight) / 2),
  };
}

export const clampPan = (pan: { x: number; y: number }, { maxPanX, maxPanY }: ZoomLayout) => ({
  x: clamp(pan.x, -maxPanX, maxPanX),
  y: clamp(pan.y, -maxPanY, maxPanY),
});
