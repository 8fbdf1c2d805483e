import type { Viewport, WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../model/node-index.ts';
import { getNodesBounds } from '../model/node-size.ts';
import type { Box, ScreenPoint } from '../model/points.ts';
import { constrainViewport, type Size, subtractOverlays } from '../model/viewport.ts';
import { canvas } from '../store.ts';

let element: HTMLElement | null = null;

/** The element on which the canvas is drawn, for gestures and whoever places things in view. */
export const setSurfaceElement = (next: HTMLElement | null) => {
  element = next;
};

export const surfaceSize = (): Size => ({
  width: element?.clientWidth ?? 0,
  height: element?.clientHeight ?? 0,
});

export function screenPointOf(event: { clientX: number; clientY: number }): ScreenPoint {
  const { left = 0, top = 0 } = element?.getBoundingClientRect() ?? {};
  return { x: event.clientX - left, y: event.clientY - top };
}

export function elementAt({ x, y }: ScreenPoint) {
  const { left = 0, top = 0 } = element?.getBoundingClientRect() ?? {};
  return document.elementFromPoint(x + left, y + top);
}

/** The part of the surface that no floating panel covers; panels carry `data-canvas-overlay`. */
export function visibleArea(): Box {
  const { width, height } = surfaceSize();
  const { left = 0, top = 0 } = element?.getBoundingClientRect() ?? {};
  const overlays = [...document.querySelectorAll('[data-canvas-overlay]')].map((overlay) => {
    const box = overlay.getBoundingClientRect();
    return {
      left: box.left - left,
      top: box.top - top,
      right: box.right - left,
      bottom: box.bottom - top,
    };
  });
  return subtractOverlays({ left: 0, top: 0, right: width, bottom: height }, overlays);
}

const bounds = new WeakMap<readonly WorkflowNode[], Box>();

/** Around all nodes; nothing on an empty canvas. */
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

/** Moves the view, slower the further the content is out of sight. */
export function pushViewport(next: (viewport: Viewport) => Viewport) {
  const { viewport } = canvas.getState();
  setViewport(constrainViewport(viewport, next(viewport), surfaceSize(), contentBounds()));
}
