import { useSyncExternalStore } from 'react';
import type { Viewport } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';

/** A pause this long tells that somebody has arrived where they were zooming to. */
const REST_MS = 120;

/** Calls the listener whenever the view has moved in this way and then stayed the same for a moment. */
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
export const whenZoomRests = listenForRest((now, before) => now.zoom !== before.zoom);

/** Nobody reads numbers that change faster than this. */
const READABLE_MS = 100;

/** Calls the listener now and then while the zoom changes, and where it rests. */
function whileZooming(listener: () => void) {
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
