import { useSyncExternalStore } from 'react';
import type { Viewport } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';

/** A pause this long tells that somebody has arrived where they were zooming to. */
const REST_MS = 120;
/** And this long, that they stay there: until then nothing is done that nobody waits for. */
const LONG_REST_MS = 600;

/** Calls the listener whenever the view has moved in this way and then stayed the same for a moment. */
function listenForRest(hasMoved: (now: Viewport, before: Viewport) => boolean, pause = REST_MS) {
  const listeners = new Set<() => void>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  canvas.subscribe(({ viewport }, before) => {
    if (!hasMoved(viewport, before.viewport)) return;
    clearTimeout(timer);
    timer = setTimeout(() => {
      for (const listener of listeners) listener();
    }, pause);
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
export const whenZoomRestsLong = listenForRest(hasZoomed, LONG_REST_MS);

/** Nobody reads numbers that change faster than this. */
const READABLE_MS = 100;

/** Calls the listener now and then while the zoom changes, and where it rests. */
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

/** What is told of the zoom in words. */
export const useReadableZoom = <Result>(resultOf: (zoom: number) => Result) =>
  useSyncExternalStore(whileZooming, () => resultOf(canvas.getState().viewport.zoom));

/** What follows from the zoom, worked out again only where it rests. */
export const useRestingZoom = <Result>(resultOf: (zoom: number) => Result) =>
  useSyncExternalStore(whenZoomRests, () => resultOf(canvas.getState().viewport.zoom));
