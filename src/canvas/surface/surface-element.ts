import type { Viewport, WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodesBounds } from '../../document/places/node-size.ts';
import { type Box, type ScreenPoint, toCanvasBox } from '../../document/places/points.ts';
import {
  constrainViewport,
  type Size,
  subtractOverlayRects,
} from '../../document/places/viewport.ts';
import { canvas } from '../../document/store.ts';

let size: Size = { width: 0, height: 0 };
/** The element's upper left corner in the window. */
let corner = { left: 0, top: 0 };
let observer: ResizeObserver | undefined;
let stopMeasuring = new AbortController();

/** Sets the element that the canvas is drawn on, which gestures and floating controls measure. */
export function setSurfaceElement(next: HTMLElement | null) {
  observer?.disconnect();
  stopMeasuring.abort();
  const measure = () => {
    size = { width: next?.clientWidth ?? 0, height: next?.clientHeight ?? 0 };
    const { left = 0, top = 0 } = next?.getBoundingClientRect() ?? {};
    corner = { left, top };
  };
  measure();
  if (!next) return;
  observer = new ResizeObserver(measure);
  observer.observe(next);
  // Listeners of `resize` need the new size, and the observer reports it only after them.
  stopMeasuring = new AbortController();
  const { signal } = stopMeasuring;
  window.addEventListener('resize', measure, { capture: true, signal });
}

// The functions below don't measure the element: that would force a layout in every frame of a movement.

export const surfaceSize = () => size;

export const screenPointOf = (event: { clientX: number; clientY: number }): ScreenPoint => ({
  x: event.clientX - corner.left,
  y: event.clientY - corner.top,
});

export const elementAt = ({ x, y }: ScreenPoint) =>
  document.elementFromPoint(x + corner.left, y + corner.top);

export interface Room {
  /** The whole surface. */
  surface: Box;
  /** The bars and panels that float above it. They carry `data-canvas-overlay`. */
  overlays: readonly Box[];
  /** The largest part of the surface that none of them covers. */
  visible: Box;
}

/** What the window leaves for the canvas, in screen pixels. */
export function measureRoom(): Room {
  const { width, height } = size;
  const { left, top } = corner;
  // An inert panel is closing.
  const found = document.querySelectorAll('[data-canvas-overlay]:not([inert])');
  const overlays = [...found].map((overlay) => {
    const box = overlay.getBoundingClientRect();
    return {
      left: box.left - left,
      top: box.top - top,
      right: box.right - left,
      bottom: box.bottom - top,
    };
  });
  const surface = { left: 0, top: 0, right: width, bottom: height };
  return { surface, overlays, visible: subtractOverlayRects(surface, overlays) };
}

export const visibleArea = () => measureRoom().visible;

/** Calls back whenever the visible area may have changed. Returns the function that stops it. */
export function watchVisibleArea(onChange: () => void) {
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('resize', onChange, { signal });
  // A panel beside the canvas stores its width in the root's style, and then slides to its place.
  const beside = new MutationObserver(onChange);
  beside.observe(document.documentElement, { attributeFilter: ['style'] });
  const onSlide = ({ target, propertyName }: TransitionEvent) => {
    const isOverlay = target instanceof Element && target.matches('[data-canvas-overlay]');
    if (isOverlay && propertyName === 'translate') onChange();
  };
  document.addEventListener('transitionend', onSlide, { signal });
  return () => {
    listening.abort();
    beside.disconnect();
  };
}

/** The visible area in canvas units. */
export function visibleBox(): Box {
  const { viewport } = canvas.getState();
  return toCanvasBox(visibleArea(), viewport);
}

/** The middle of the visible area. */
export function middleOfView(): ScreenPoint {
  const { left, top, right, bottom } = visibleArea();
  return { x: (left + right) / 2, y: (top + bottom) / 2 };
}

const bounds = new WeakMap<readonly WorkflowNode[], Box>();

/** The box around all nodes; undefined on an empty canvas. */
export function contentBounds(nodes = canvas.getState().nodes) {
  if (nodes.length === 0) return undefined;
  let box = bounds.get(nodes);
  if (!box) {
    box = getNodesBounds(nodes, indexNodes(nodes));
    bounds.set(nodes, box);
  }
  return box;
}

export const setViewport = (viewport: Viewport) => canvas.edit({ kind: 'viewport', viewport });

/** Moves the view, but more slowly the further the nodes are out of sight. */
export function setViewportWithResistance(next: (viewport: Viewport) => Viewport) {
  const { viewport } = canvas.getState();
  setViewport(constrainViewport(viewport, next(viewport), surfaceSize(), contentBounds()));
}
