/*
 * Turns the touches on an element into changes of the view. Each touch event is reduced to a
 * centre and a distance, and the change from the previous pair pans and zooms the view. The first
 * event with two fingers only sets the starting pair and cancels the pointers that are being
 * followed.
 */
import { clamp } from '../../../shared/clamp.ts';
import type { Viewport } from '../../../shared/workflow-node.ts';
import type { ScreenPoint } from '../../document/places/points.ts';
import {
  LEAST_ZOOM,
  MOST_ZOOM,
  panViewport,
  zoomViewport,
} from '../../document/places/viewport.ts';
import { useTouchMode } from '../activity/touch-mode.ts';
import { cancelPointers } from '../surface/follow-pointer.ts';
import {
  screenPointOf,
  setViewportWithResistance,
  surfaceSize,
} from '../surface/surface-element.ts';

export interface Pinch {
  centre: ScreenPoint;
  distance: number;
}

export const pinchOf = (a: ScreenPoint, b: ScreenPoint): Pinch => ({
  centre: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 },
  distance: Math.hypot(a.x - b.x, a.y - b.y),
});

/** The view after two fingers have moved: it follows them, and zooms around the middle of the window. */
export function applyPinch(viewport: Viewport, before: Pinch, now: Pinch, anchor: ScreenPoint) {
  // Fingers on one point have no distance to compare with, and dividing by zero would spoil the
  // zoom.
  if (!before.distance || !now.distance) return viewport;
  const moved = panViewport(
    viewport,
    now.centre.x - before.centre.x,
    now.centre.y - before.centre.y,
  );
  // The zoom grows with the distance: from 100 to 200 pixels, zoom 0.5 becomes 1.
  const zoom = clamp((viewport.zoom * now.distance) / before.distance, LEAST_ZOOM, MOST_ZOOM);
  return zoomViewport(moved, zoom, anchor);
}

/** In touch mode, two fingers move and zoom the view. */
export function attachCanvasPinchZoom(element: HTMLElement) {
  const listening = new AbortController();
  let last: Pinch | undefined;

  const follow = (event: TouchEvent) => {
    const [first, second] = event.touches;
    if (
      !useTouchMode.getState().isTouchModeEnabled ||
      event.touches.length !== 2 ||
      !first ||
      !second
    ) {
      // Forgets the pair once a finger is lifted or added, so that the next pinch doesn't jump
      // from the old place.
      last = undefined;
      return;
    }
    event.preventDefault();
    const now = pinchOf(screenPointOf(first), screenPointOf(second));
    // The first finger has already started a drag or a selection, which is cancelled.
    if (!last) cancelPointers();
    else {
      const before = last;
      const { width, height } = surfaceSize();
      setViewportWithResistance((viewport) =>
        applyPinch(viewport, before, now, { x: width / 2, y: height / 2 }),
      );
    }
    last = now;
  };
  for (const event of ['touchstart', 'touchmove', 'touchend', 'touchcancel'] as const) {
    // Has to be non-passive, or `preventDefault` in `follow` would have no effect.
    element.addEventListener(event, follow, { passive: false, signal: listening.signal });
  }
  return () => listening.abort();
}
