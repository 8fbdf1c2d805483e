import { useSyncExternalStore } from 'react';
import { canvas } from '../../document/store.ts';

/** A pause this long tells that somebody has arrived where they were zooming to. */
const REST_MS = 120;

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setTimeout> | undefined;

canvas.subscribe(({ viewport }, before) => {
  if (viewport.zoom === before.viewport.zoom) return;
  clearTimeout(timer);
  timer = setTimeout(() => {
    for (const listener of listeners) listener();
  }, REST_MS);
});

/** Calls the listener whenever the zoom has changed and then stayed the same for a moment. */
export function whenZoomRests(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** What follows from the zoom, worked out again only where it rests. */
export const useRestingZoom = <Result>(resultOf: (zoom: number) => Result) =>
  useSyncExternalStore(whenZoomRests, () => resultOf(canvas.getState().viewport.zoom));
