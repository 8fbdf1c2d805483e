import { clamp } from '../../../shared/clamp.ts';
import type { Viewport } from '../../../shared/workflow-node.ts';
import type { Box, ScreenPoint } from './points.ts';

export const LEAST_ZOOM = 0.1;
export const MOST_ZOOM = 2;

export interface Size {
  width: number;
  height: number;
}

export type WheelStep =
  { kind: 'pan'; dx: number; dy: number } | { kind: 'zoom'; delta: number; anchor: ScreenPoint };

export const panViewport = (viewport: Viewport, dx: number, dy: number): Viewport => ({
  ...viewport,
  x: viewport.x + dx,
  y: viewport.y + dy,
});

/** The view moved to the nearest whole pixel: between two, everything would be drawn blurred. */
export const onWholePixels = ({ x, y, zoom }: Viewport): Viewport => ({
  x: Math.round(x),
  y: Math.round(y),
  zoom,
});

/** Zooms around a point of the screen, which stays in place. */
export function zoomViewport(viewport: Viewport, zoom: number, anchor: ScreenPoint): Viewport {
  const factor = zoom / viewport.zoom;
  return {
    x: anchor.x - (anchor.x - viewport.x) * factor,
    y: anchor.y - (anchor.y - viewport.y) * factor,
    zoom,
  };
}

export function applyWheelStep(viewport: Viewport, step: WheelStep): Viewport {
  if (step.kind === 'pan') return panViewport(viewport, -step.dx, -step.dy);
  const zoom = clamp(viewport.zoom * Math.exp(-step.delta * 0.01), LEAST_ZOOM, MOST_ZOOM);
  return zoomViewport(viewport, zoom, step.anchor);
}

/** The free space around the nodes, in window sizes. */
const PADDING = 2.25;
/** How far the view can be pushed beyond that, in window sizes. */
const RESISTANCE = 0.5;
const DAMPING = 0.35;

/**
 * Keeps the view near the nodes. Beyond the allowed area each push moves it less, while moving back is
 * free.
 */
export function constrainViewport(
  previous: Viewport,
  next: Viewport,
  size: Size,
  content: Box | undefined,
): Viewport {
  const ranges = allowedRanges(next, size, content);
  if (!ranges) return next;
  return {
    ...next,
    x: resist(previous.x, next.x, ranges.x, size.width * RESISTANCE),
    y: resist(previous.y, next.y, ranges.y, size.height * RESISTANCE),
  };
}

type Range = readonly [least: number, most: number];

function allowedRanges({ zoom }: Viewport, { width, height }: Size, content: Box | undefined) {
  if (!content || width <= 0 || height <= 0 || zoom <= 0) return undefined;
  const range = (length: number, start: number, end: number): Range => {
    const padding = (PADDING * length) / zoom;
    return [length / 2 - (end + padding) * zoom, length / 2 - (start - padding) * zoom];
  };
  return {
    x: range(width, content.left, content.right),
    y: range(height, content.top, content.bottom),
  };
}

function resist(previous: number, next: number, [least, most]: Range, reach: number) {
  const slowed = (overshoot: number) => {
    const left = Math.max(0, reach - Math.max(0, overshoot));
    return previous + (next - previous) * DAMPING * (left / reach) ** 2;
  };
  if (next < least && next < previous) return Math.max(least - reach, slowed(least - previous));
  if (next > most && next > previous) return Math.min(most + reach, slowed(previous - most));
  return next;
}

const centreOn = (bounds: Box, size: Size, zoom: number): Viewport => ({
  x: size.width / 2 - ((bounds.left + bounds.right) / 2) * zoom,
  y: size.height / 2 - ((bounds.top + bounds.bottom) / 2) * zoom,
  zoom,
});

/** The free space around what is fitted into the view. */
const AIR = 80;

/** The view that shows all of the bounds with a margin. It doesn't enlarge them. */
export function fitInView(bounds: Box, visible: Box): Viewport {
  const size = { width: visible.right - visible.left, height: visible.bottom - visible.top };
  const [width, height] = [bounds.right - bounds.left, bounds.bottom - bounds.top];
  if (size.width <= 0 || size.height <= 0) return { x: 0, y: 0, zoom: 1 };
  const zoom = clamp(
    Math.min(
      Math.max(1, size.width - 2 * AIR) / Math.max(1, width),
      Math.max(1, size.height - 2 * AIR) / Math.max(1, height),
    ),
    LEAST_ZOOM,
    1,
  );
  return panViewport(centreOn(bounds, size, zoom), visible.left, visible.top);
}

/**
 * The part of an area that no floating panel covers. For each panel, the edge moves that loses the
 * least.
 */
export function subtractOverlayRects(area: Box, overlays: readonly Box[]): Box {
  const free = { ...area };
  for (const overlay of overlays) {
    const overlap = {
      left: Math.max(free.left, overlay.left),
      top: Math.max(free.top, overlay.top),
      right: Math.min(free.right, overlay.right),
      bottom: Math.min(free.bottom, overlay.bottom),
    };
    if (overlap.right <= overlap.left || overlap.bottom <= overlap.top) continue;
    const moves = [
      { side: 'right', to: overlap.left, lost: free.right - overlap.left },
      { side: 'left', to: overlap.right, lost: overlap.right - free.left },
      { side: 'bottom', to: overlap.top, lost: free.bottom - overlap.top },
      { side: 'top', to: overlap.bottom, lost: overlap.bottom - free.top },
    ] as const;
    const least = moves.reduce((best, move) => (move.lost < best.lost ? move : best));
    free[least.side] = least.to;
  }
  return free;
}
