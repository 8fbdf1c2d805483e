import type { Viewport, WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodesBounds } from '../../document/places/node-size.ts';
import { type Box, boxesMeet, toCanvas, toScreen } from '../../document/places/points.ts';
import { fitInView, panViewport } from '../../document/places/viewport.ts';
import { type Connection, canvas } from '../../document/store.ts';
import {
  contentBounds,
  measureRoom,
  screenPointOf,
  visibleArea,
} from '../surface/surface-element.ts';
import { flightTarget, flyTo } from './fly-to.ts';

const NODE_HIGHLIGHT_MS = 1800;
const CONNECTION_HIGHLIGHT_MS = 2000;
/**
 * The margin around revealed nodes, for their connectors and titles. In a small window it is less, or
 * each step by keyboard would shrink the cards.
 */
const marginIn = ({ left, top, right, bottom }: Box) =>
  Math.min(96, (right - left) / 6, (bottom - top) / 6);
/** The room that a node's name takes above it, on the screen. */
const NAME_ROOM = 32;

/** Moves and zooms the view so that all nodes are in the visible area. */
export function fitWorkflow() {
  const bounds = contentBounds();
  flyTo(bounds ? fitInView(bounds, visibleArea()) : { x: 0, y: 0, zoom: 1 });
}

/** Selects nodes and brings all of them into view. */
export function selectAndShowNodes(ids: readonly string[]) {
  const nodes = ids.flatMap((id) => canvas.getNode(id) ?? []);
  const bounds = getNodesBounds(nodes, indexNodes(canvas.getState().nodes));
  canvas.select(ids);
  flyTo(fitInView(bounds, visibleArea()));
}

/**
 * Moves the view so that all of the nodes are visible. It never zooms in, and does nothing if they are
 * visible already.
 */
export function revealNodes(nodes: readonly WorkflowNode[]) {
  const viewport = flightTarget();
  const target = viewThatShows(nodes, viewport);
  if (target !== viewport) flyTo(target);
}

/**
 * Changes the canvas so that these nodes are laid out anew. Where there was no room for them, or they gather
 * out of sight, the view follows.
 */
export function layOutInSight(ids: readonly string[], change: () => void) {
  const nodesNow = () => ids.flatMap((id) => canvas.getNode(id) ?? []);
  const cornerOf = (nodes: readonly WorkflowNode[]) =>
    `${Math.min(...nodes.map(({ x }) => x))} ${Math.min(...nodes.map(({ y }) => y))}`;
  const before = nodesNow();
  change();
  const after = nodesNow();
  const isInSight = boxesMeet(boxOnScreen(after, flightTarget()), visibleArea());
  if (before.length === 0 || !isInSight || cornerOf(before) !== cornerOf(after)) revealNodes(after);
}

/**
 * Brings the selected nodes back into view after a panel has opened over them. Where the panel leaves
 * too little room for them, the view stays. Returns the function that moves the view back when the panel
 * closes, unless the view has moved since.
 */
export function uncoverSelection() {
  const before = flightTarget();
  const selected = canvas.getState().selectedNodeIds.flatMap((id) => canvas.getNode(id) ?? []);
  if (selected.length === 0) return undefined;
  const box = boxOnScreen(selected, before);
  const { surface, visible } = measureRoom();
  if (!isWithin(box, surface) || !fitsInto(box, visible)) return undefined;
  revealNodes(selected);
  const after = flightTarget();
  return () => {
    if (flightTarget() === after && after !== before) flyTo(before);
  };
}

/** Moves the view down if the node's name is outside the window or behind the bar at its top. */
export function revealName(node: WorkflowNode) {
  const viewport = flightTarget();
  const hidden = visibleArea().top + NAME_ROOM - toScreen(node, viewport).y;
  if (hidden > 0) flyTo(panViewport(viewport, 0, hidden));
}

/** Moves the view to a control on the canvas whose middle is outside the window or behind a bar. */
export function revealControl(control: Element) {
  const target = flightTarget();
  const { left, top, right, bottom } = control.getBoundingClientRect();
  const middle = screenPointOf({ clientX: (left + right) / 2, clientY: (top + bottom) / 2 });
  const { x, y } = toScreen(toCanvas(middle, canvas.getState().viewport), target);
  const isIn = (box: Box) => x > box.left && x < box.right && y > box.top && y < box.bottom;
  const { surface, overlays, visible } = measureRoom();
  if (isIn(surface) && !overlays.some(isIn)) return;
  const inner = withoutMargin(visible);
  const dx = wayInside(x, x, inner.left, inner.right);
  flyTo(panViewport(target, dx, wayInside(y, y, inner.top, inner.bottom)));
}

/**
 * Returns a function that keeps growing nodes in view, such as pictures that are being uploaded. It
 * stops when the person moves the view.
 */
export function keepInSight() {
  const before = flightTarget();
  let now = before;
  return (nodes: readonly WorkflowNode[]) => {
    const viewport = flightTarget();
    if (viewport !== now) return;
    now = viewThatShows(nodes, before);
    if (now !== viewport) flyTo(now);
  };
}

let showing: { before: Viewport; now: Viewport } | undefined;

/**
 * Keeps nodes in view that the assistant adds step by step. Each time, the view starts from where the
 * person left it, so that many small steps don't add up.
 */
export function followNodes(nodes: readonly WorkflowNode[]) {
  const viewport = flightTarget();
  const before = showing?.now === viewport ? showing.before : viewport;
  showing = { before, now: viewThatShows(nodes, before) };
  if (showing.now !== viewport) flyTo(showing.now);
}

function viewThatShows(nodes: readonly WorkflowNode[], viewport: Viewport) {
  const box = boxOnScreen(nodes, viewport);
  const visible = visibleArea();
  if (isWithin({ ...box, top: box.top - NAME_ROOM }, visible)) return viewport;
  if (!fitsInto(box, withoutMargin(visible))) {
    const bounds = getNodesBounds(nodes, indexNodes(canvas.getState().nodes));
    return fitInView(bounds, visible, viewport.zoom, Math.min(80, marginIn(visible)));
  }
  const inner = withoutMargin(visible);
  const dx = wayInside(box.left, box.right, inner.left, inner.right);
  return panViewport(viewport, dx, wayInside(box.top, box.bottom, inner.top, inner.bottom));
}

function boxOnScreen(nodes: readonly WorkflowNode[], viewport: Viewport): Box {
  const bounds = getNodesBounds(nodes, indexNodes(canvas.getState().nodes));
  const start = toScreen({ x: bounds.left, y: bounds.top }, viewport);
  const end = toScreen({ x: bounds.right, y: bounds.bottom }, viewport);
  return { left: start.x, top: start.y, right: end.x, bottom: end.y };
}

const isWithin = (box: Box, area: Box) =>
  box.left >= area.left &&
  box.top >= area.top &&
  box.right <= area.right &&
  box.bottom <= area.bottom;

const withoutMargin = (area: Box): Box => {
  const margin = marginIn(area);
  return {
    left: area.left + margin,
    top: area.top + margin,
    right: area.right - margin,
    bottom: area.bottom - margin,
  };
};

const fitsInto = (box: Box, { left, top, right, bottom }: Box) =>
  box.right - box.left <= right - left && box.bottom - box.top <= bottom - top;

/** The shortest move that brings this stretch between the limits. */
const wayInside = (start: number, end: number, from: number, to: number) =>
  Math.max(from - start, 0) + Math.min(to - end, 0);

let highlight: ReturnType<typeof setTimeout> | undefined;

/** Moves the view to a node and highlights it for a moment. */
export function pointOutNode(id: string) {
  const node = canvas.getNode(id);
  if (!node) return;
  const bounds = getNodesBounds([node], indexNodes(canvas.getState().nodes));
  flyTo(fitInView(bounds, visibleArea()));
  canvas.selectConnection(undefined);
  canvas.highlight(id);
  clearTimeout(highlight);
  highlight = setTimeout(() => canvas.highlight(undefined), NODE_HIGHLIGHT_MS);
}

/** Moves the view to a connection with both of its nodes, and highlights it for a moment. */
export function pointOutConnection({ parentId, childId }: Connection) {
  const ends = [canvas.getNode(parentId), canvas.getNode(childId)].filter(
    (node) => node !== undefined,
  );
  if (ends.length < 2) return ends[0] && pointOutNode(ends[0].id);
  const bounds = getNodesBounds(ends, indexNodes(canvas.getState().nodes));
  flyTo(fitInView(bounds, visibleArea()));
  canvas.highlight(undefined);
  canvas.selectConnection({ parentId, childId });
  clearTimeout(highlight);
  highlight = setTimeout(() => canvas.selectConnection(undefined), CONNECTION_HIGHLIGHT_MS);
}
