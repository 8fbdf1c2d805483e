import { useSyncExternalStore } from 'react';
import type { Viewport } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { onFrame } from './on-frame.ts';

/** After a pause this long, zooming has ended. */
const REST_MS = 120;

/** Calls the listeners when the view has moved in this way and has then rested for a moment. */
function listenForRest(hasMoved: (now: Viewport, before: Viewport) => boolean) {
  const listeners = new Set<() => void>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  canvas.subscribe(({ viewport }, before) => {
    if (!hasMoved(viewport, before.viewport)) return;
    clearTimeout(timer);
    timer = setTimeout(() => {
      for (const listener of listeners) listener();
    }, REST_MS);
  });
  return (listener: () => void) => {
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
    };
  };
}

export const whenViewRests = listenForRest((now, before) => now !== before);
const hasZoomed = (now: Viewport, before: Viewport) => now.zoom !== before.zoom;
export const whenZoomRests = listenForRest(hasZoomed);

/** The shortest time between two updates of a shown zoom value. */
const READABLE_MS = 100;

/** Calls the listener several times a second while the zoom changes, and once when it rests. */
export function whileZooming(listener: () => void) {
  let last = 0;
  const stops = [
    whenZoomRests(listener),
    canvas.subscribe(({ viewport }, before) => {
      const now = performance.now();
      if (viewport.zoom === before.viewport.zoom || now - last < READABLE_MS) return;
      last = now;
      listener();
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** A value for display that follows the zoom several times a second. */
export const useReadableZoom = <Result>(resultOf: (zoom: number) => Result) =>
  useSyncExternalStore(whileZooming, () => resultOf(canvas.getState().viewport.zoom));

/** How many components may follow the new zoom in one frame: there is one for each picture in view. */
const FOLLOWING_A_FRAME = 30;

const resting = new Set<() => void>();
const late = new Set<() => void>();
const followZoom = onFrame(() => {
  for (const listener of [...late].slice(0, FOLLOWING_A_FRAME)) {
    late.delete(listener);
    listener();
  }
  if (late.size > 0) followZoom.ask();
});
whenZoomRests(() => {
  for (const listener of resting) late.add(listener);
  followZoom.ask();
});
canvas.subscribe(({ viewport }, before) => {
  if (hasZoomed(viewport, before.viewport)) late.clear();
});

/** Calls the listeners when zooming has ended, some in each frame. */
function whenZoomRestsInTurn(listener: () => void) {
  resting.add(listener);
  return () => {
    resting.delete(listener);
    late.delete(listener);
  };
}

/** A value that follows the zoom, worked out again only when zooming has ended. */
export const useRestingZoom = <Result>(resultOf: (zoom: number) => Result) =>
  useSyncExternalStore(whenZoomRestsInTurn, () => resultOf(canvas.getState().viewport.zoom));
