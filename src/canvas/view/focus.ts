import type { Viewport, WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodesBounds } from '../../document/places/node-size.ts';
import { toScreen } from '../../document/places/points.ts';
import { fitInView, panViewport } from '../../document/places/viewport.ts';
import { type Connection, canvas } from '../../document/store.ts';
import { contentBounds, visibleArea } from '../surface/surface-element.ts';
import { flyTo, viewAhead } from './fly-to.ts';

const NODE_HIGHLIGHT_MS = 1800;
const CONNECTION_HIGHLIGHT_MS = 2000;
/** Room for the connectors beside a node and its name. */
const REVEAL_MARGIN = 96;

/** Brings everything on the canvas into the part of the window that no panel covers. */
export function fitWorkflow() {
  const bounds = contentBounds();
  flyTo(bounds ? fitInView(bounds, visibleArea()) : { x: 0, y: 0, zoom: 1 });
}

/** Selects nodes and brings all of them into view. */
export function focusCanvasNodes(ids: readonly string[]) {
  const nodes = ids.flatMap((id) => canvas.getNode(id) ?? []);
  const bounds = getNodesBounds(nodes, indexNodes(canvas.getState().nodes));
  canvas.select(ids);
  flyTo(fitInView(bounds, visibleArea()));
}

/** Moves the view only when a part of the nodes would stay out of sight, and never closer. */
export function revealNodes(nodes: readonly WorkflowNode[]) {
  const viewport = viewAhead();
  const target = viewThatShows(nodes, viewport);
  if (target !== viewport) flyTo(target);
}

/**
 * Shows nodes that go on growing, such as pictures on their way: each call gives them the room that
 * they take by now. A hand on the canvas ends it.
 */
export function keepInSight() {
  const before = viewAhead();
  let now = before;
  return (nodes: readonly WorkflowNode[]) => {
    const viewport = viewAhead();
    if (viewport !== now) return;
    now = viewThatShows(nodes, before);
    if (now !== viewport) flyTo(now);
  };
}

let showing: { before: Viewport; now: Viewport } | undefined;

/**
 * Follows somebody who places nodes step by step: each time the view is what it would be after one
 * step from where the person left it.
 */
export function followNodes(nodes: readonly WorkflowNode[]) {
  const viewport = viewAhead();
  const before = showing?.now === viewport ? showing.before : viewport;
  showing = { before, now: viewThatShows(nodes, before) };
  if (showing.now !== viewport) flyTo(showing.now);
}

function viewThatShows(nodes: readonly WorkflowNode[], viewport: Viewport) {
  const bounds = getNodesBounds(nodes, indexNodes(nodes));
  const [start, end] = [
    toScreen({ x: bounds.left, y: bounds.top }, viewport),
    toScreen({ x: bounds.right, y: bounds.bottom }, viewport),
  ];
  const visible = visibleArea();
  const isWhole =
    start.x >= visible.left &&
    start.y >= visible.top &&
    end.x <= visible.right &&
    end.y <= visible.bottom;
  if (isWhole) return viewport;
  const hasRoom =
    end.x - start.x + 2 * REVEAL_MARGIN <= visible.right - visible.left &&
    end.y - start.y + 2 * REVEAL_MARGIN <= visible.bottom - visible.top;
  if (!hasRoom) return fitInView(bounds, visible, viewport.zoom);
  const dx = wayInside(start.x, end.x, visible.left, visible.right);
  return panViewport(viewport, dx, wayInside(start.y, end.y, visible.top, visible.bottom));
}

/** No further than needed, so that what one was looking at stays in sight. */
const wayInside = (start: number, end: number, from: number, to: number) =>
  Math.max(from + REVEAL_MARGIN - start, 0) + Math.min(to - REVEAL_MARGIN - end, 0);

let highlight: ReturnType<typeof setTimeout> | undefined;

/** Takes the view to a node, which lights up for a moment. */
export function focusCanvasNode(id: string) {
  const node = canvas.getNode(id);
  if (!node) return;
  const bounds = getNodesBounds([node], indexNodes(canvas.getState().nodes));
  flyTo(fitInView(bounds, visibleArea()));
  canvas.selectConnection(undefined);
  canvas.highlight(id);
  clearTimeout(highlight);
  highlight = setTimeout(() => canvas.highlight(undefined), NODE_HIGHLIGHT_MS);
}

/** The same for a connection, with both of its ends in view. */
export function focusCanvasConnection({ parentId, childId }: Connection) {
  const ends = [canvas.getNode(parentId), canvas.getNode(childId)].filter(
    (node) => node !== undefined,
  );
  if (ends.length < 2) return ends[0] && focusCanvasNode(ends[0].id);
  const bounds = getNodesBounds(ends, indexNodes(canvas.getState().nodes));
  flyTo(fitInView(bounds, visibleArea()));
  canvas.highlight(undefined);
  canvas.selectConnection({ parentId, childId });
  clearTimeout(highlight);
  highlight = setTimeout(() => canvas.selectConnection(undefined), CONNECTION_HIGHLIGHT_MS);
}
