import { clamp } from '../../../shared/clamp.ts';
import type { Viewport, WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { getNodesBounds } from '../../document/places/node-size.ts';
import { getTakenBox } from '../../document/places/place-nodes.ts';
import {
  type Box,
  boxesMeet,
  toCanvas,
  toScreen,
  toScreenBox,
} from '../../document/places/points.ts';
import {
  fitInView,
  panViewport,
  subtractOverlayRects,
  zoomViewport,
} from '../../document/places/viewport.ts';
import { type Connection, canvas } from '../../document/store.ts';
import { isDragging, useGestures } from '../activity/gesture-store.ts';
import {
  contentBounds,
  measureRoom,
  type Room,
  screenPointOf,
  visibleArea,
} from '../surface/surface-element.ts';
import { flightTarget, flyTo } from './fly-to.ts';
import { hasPromptPanel, PANEL_HEIGHT } from './prompt-panel.ts';

const NODE_HIGHLIGHT_MS = 1800;
const CONNECTION_HIGHLIGHT_MS = 2000;
/** The margins around what is revealed, if there is room. */
const MARGIN = 16;
const MARGIN_BESIDE = 48;
/** The same around the middle of a control. */
const CONTROL_MARGIN = 96;
/** How far a connector reaches out from its card, on the screen. Around several cards there is a frame between. */
const CONNECTOR_REACH = { ofOne: 48, ofSeveral: 113 };
/** The room that a node's name takes above it, on the screen. */
const NAME_ROOM = 32;
const TOOLBAR_HEIGHT = 44;
/** Buttons at the window's lower edge are so narrow that a card's panel has room between them. */
const NARROW = 160;
/** The view never zooms out further by itself, since cards can't be read then. */
const LEAST_READABLE_ZOOM = 0.5;

/** Moves and zooms the view so that all nodes are in the visible area. */
export function fitWorkflow() {
  const bounds = contentBounds();
  flyTo(bounds ? fitInView(bounds, visibleArea()) : { x: 0, y: 0, zoom: 1 });
}

const boundsOf = (nodes: readonly WorkflowNode[]) => getNodesBounds(nodes, canvas.getNodeIndex());

const fitNodes = (nodes: readonly WorkflowNode[]) =>
  flyTo(fitInView(boundsOf(nodes), visibleArea()));

/** Selects nodes and brings all of them into view. */
export function selectAndShowNodes(ids: readonly string[]) {
  canvas.select(ids);
  fitNodes(canvas.getNodes(ids));
}

/**
 * Moves the view as little as needed to show all of the nodes, or else their beginning. Nodes that belong to them
 * are shown as well if that is possible without zooming out.
 */
export const revealNodes = (nodes: readonly WorkflowNode[], neighbours?: readonly WorkflowNode[]) =>
  flyToShow(nodes, { neighbours });

/** The flights to new nodes, in their order. */
const arrivals: { ids: readonly string[]; from: Viewport; to: Viewport }[] = [];

function noteArrival(nodes: readonly WorkflowNode[], from: Viewport) {
  const to = flightTarget();
  if (to !== from) arrivals.push({ ids: nodes.map(({ id }) => id), from, to });
}

/** The same for new nodes, with all that people go on with: their controls and the connectors beside them. */
export function revealNewNodes(
  nodes: readonly WorkflowNode[],
  neighbours?: readonly WorkflowNode[],
) {
  const from = flightTarget();
  flyToShow(nodes, { neighbours, needs: 'all' });
  noteArrival(nodes, from);
}

/**
 * Goes back to where somebody was when they added nodes that undo has just removed, and to the nodes again after
 * redo. Where the view has moved since, it stays.
 */
export function followUndoneNodes(step: 'undo' | 'redo', before: NodeIndex) {
  const now = canvas.getNodeIndex();
  const [withThem, without] = step === 'undo' ? [before, now] : [now, before];
  const areIn = (nodes: NodeIndex, ids: readonly string[]) => ids.every((id) => nodes.has(id));
  const undone = arrivals.filter(({ ids }) => areIn(withThem, ids) && !areIn(without, ids));
  const [first, last] = [undone[0], undone.at(-1)];
  if (!first || !last) return;
  const [here, there] = step === 'undo' ? [last.to, first.from] : [first.from, last.to];
  if (flightTarget() === here) flyTo(there);
}

function flyToShow(nodes: readonly WorkflowNode[], wishes: Wishes) {
  const viewport = flightTarget();
  const target = viewThatShows(nodes, viewport, wishes);
  if (target !== viewport) flyTo(target);
}

/**
 * The same for a selected card that has become taller by so many canvas units. Its panel stays below it, with
 * "Generate" under the pointer if possible.
 */
export function revealWithPanel(node: WorkflowNode, growth: number) {
  const viewport = flightTarget();
  const target = viewThatShows([node], viewport, { needs: 'controls' });
  if (target === viewport) return;
  const level = panViewport(viewport, 0, -growth * viewport.zoom);
  flyTo(viewThatShows([node], level) === level ? level : target);
}

/** Notes the view. The returned function moves it later, unless somebody has moved it or is dragging something. */
export function followFromHere() {
  let view = flightTarget();
  return (move: () => void) => {
    if (flightTarget() !== view || isDragging(useGestures.getState())) return;
    move();
    view = flightTarget();
  };
}

/** Whether any part of the nodes is in the visible area. */
export const isInSight = (nodes: readonly WorkflowNode[]) =>
  boxesMeet(boxOnScreen(nodes, flightTarget()), visibleArea());

/**
 * Brings the selected nodes back into view after a panel has opened over them. Where the panel leaves
 * too little room for them, the view stays. Returns the function that moves the view back when the panel
 * closes, unless the view has moved since.
 */
export function uncoverSelection() {
  const before = flightTarget();
  const selected = canvas.getNodes(canvas.getState().selectedNodeIds);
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

/** Moves the view to a control on the canvas whose middle is outside the window or behind a bar. */
export function revealControl(control: Element) {
  const target = flightTarget();
  const { left, top, right, bottom } = control.getBoundingClientRect();
  const middle = screenPointOf({ clientX: (left + right) / 2, clientY: (top + bottom) / 2 });
  const { x, y } = toScreen(toCanvas(middle, canvas.getState().viewport), target);
  const isIn = (box: Box) => x > box.left && x < box.right && y > box.top && y < box.bottom;
  const { surface, overlays, visible } = measureRoom();
  if (isIn(surface) && !overlays.some(isIn)) return;
  const dx = wayInside(x, x, visible.left, visible.right, CONTROL_MARGIN);
  const dy = wayInside(y, y, visible.top, visible.bottom, CONTROL_MARGIN);
  flyTo(panViewport(target, dx, dy));
}

/**
 * Returns a function that keeps growing nodes in view, such as pictures that are being uploaded. It
 * stops when the person moves the view.
 */
export function keepInSight() {
  const before = flightTarget();
  let now = before;
  let noted = before;
  return (nodes: readonly WorkflowNode[]) => {
    const viewport = flightTarget();
    if (viewport !== now) return;
    now = viewThatShows(nodes, before, { needs: 'all' });
    if (now !== viewport) flyTo(now);
    // Undo can remove them only once they are there.
    const there = canvas.getNodes(nodes.map(({ id }) => id));
    if (there.length === 0) return;
    noteArrival(there, noted);
    noted = now;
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
  // The view follows the result of a single node. Several must have room for theirs from the beginning.
  const wishes = { needs: 'controls', hasRoomForResults: nodes.length > 1 } as const;
  showing = { before, now: viewThatShows(nodes, before, wishes) };
  if (showing.now !== viewport) flyTo(showing.now);
  noteArrival(nodes, viewport);
}

interface Wishes {
  /**
   * What has to be in sight: the cards alone, or with their controls, which are the toolbar above several cards and
   * the panel below a single one, or also with the connectors beside them.
   */
  needs?: 'cards' | 'controls' | 'all';
  neighbours?: readonly WorkflowNode[];
  /** Whether the nodes are still in sight once they have their results, which may be taller. */
  hasRoomForResults?: boolean;
}

/**
 * The nearest view that shows the nodes, if necessary from further away. If that is another view, it also shows all
 * that belongs to them, as far as there is room: first the controls, then the neighbours and the connectors.
 */
function viewThatShows(
  nodes: readonly WorkflowNode[],
  viewport: Viewport,
  { needs = 'cards', neighbours = [], hasRoomForResults = false }: Wishes = {},
) {
  const bounds = hasRoomForResults ? getTakenBox(nodes, canvas.getNodeIndex()) : boundsOf(nodes);
  const room = measureRoom();
  const { visible } = room;
  const above = NAME_ROOM + (nodes.length > 1 ? TOOLBAR_HEIGHT : 0);
  const below = nodes.length === 1 && nodes.every(hasPromptPanel) ? roomForPanel(room) : 0;
  const shown = toScreenBox(bounds, viewport);
  const cards = grow(shown, NAME_ROOM);
  const controls = beginningOf(grow(shown, above, below), visible);
  const reach = CONNECTOR_REACH[nodes.length > 1 ? 'ofSeveral' : 'ofOne'];
  const all = withConnectors(controls, visible, reach);
  const isInSight =
    needs === 'cards' ? isUncovered(cards, room) : isWithin({ controls, all }[needs], visible);
  if (isInSight) return viewport;

  // The round button on the right of several cards makes something of all of them.
  const hasButton = needs === 'all' && nodes.length > 1;
  const whole = { ...shown, right: shown.right + (hasButton ? reach : 0) };
  // Names and the toolbar don't become smaller.
  const view = fitsInto(grow(whole, above), visible)
    ? viewport
    : zoomOutFor(grow(whole, 0, below), grow(visible, -above), viewport);
  const alone = beginningOf(grow(toScreenBox(bounds, view), above, below), visible);
  const together = boxAround(alone, grow(boxOnScreen([...nodes, ...neighbours], view), NAME_ROOM));
  const hasRoom = fitsInto(grow(together, 0, 0, reach), visible);
  const { left, top, right, bottom } = withConnectors(hasRoom ? together : alone, visible, reach);
  return panViewport(
    view,
    wayInside(left, right, visible.left, visible.right, MARGIN_BESIDE),
    wayInside(top, bottom, visible.top, visible.bottom, MARGIN),
  );
}

const grow = ({ left, top, right, bottom }: Box, above: number, below = 0, beside = 0): Box => ({
  left: left - beside,
  top: top - above,
  right: right + beside,
  bottom: bottom + below,
});

/** The box with as much of the connectors on its sides as the area has room for, first of the right one. */
function withConnectors(box: Box, { left, right }: Box, reach: number): Box {
  const spare = right - left - (box.right - box.left);
  return {
    ...box,
    left: box.left - clamp(spare - reach, 0, reach),
    right: box.right + clamp(spare, 0, reach),
  };
}

const boxAround = (a: Box, b: Box): Box => ({
  left: Math.min(a.left, b.left),
  top: Math.min(a.top, b.top),
  right: Math.max(a.right, b.right),
  bottom: Math.max(a.bottom, b.bottom),
});

/** As much of a box as the area is high. The view rests on whole pixels, so one is left on each side. */
const beginningOf = (box: Box, { top, bottom }: Box): Box => ({
  ...box,
  bottom: Math.min(box.bottom, box.top + bottom - top - 2),
});

/** The room that a card's panel needs in the visible area. Below that, it may reach between the narrow buttons. */
function roomForPanel({ surface, overlays, visible }: Room) {
  const wide = overlays.filter(({ left, right }) => right - left > NARROW);
  const belowVisible = subtractOverlayRects(surface, wide).bottom - visible.bottom;
  return Math.max(0, PANEL_HEIGHT - Math.max(0, belowVisible));
}

/** Zooms out until a box fits into the area, as long as cards can still be read. */
function zoomOutFor(box: Box, area: Box, viewport: Viewport) {
  const [width, height] = [area.right - area.left, area.bottom - area.top];
  const fitting = Math.min(
    (width - 2 * MARGIN) / (box.right - box.left),
    (height - 2 * MARGIN) / (box.bottom - box.top),
  );
  const least = Math.min(LEAST_READABLE_ZOOM, viewport.zoom);
  const zoom = clamp(viewport.zoom * fitting, least, viewport.zoom);
  return zoomViewport(viewport, zoom, { x: area.left + width / 2, y: area.top + height / 2 });
}

const boxOnScreen = (nodes: readonly WorkflowNode[], viewport: Viewport): Box =>
  toScreenBox(boundsOf(nodes), viewport);

const isWithin = (box: Box, area: Box) =>
  box.left >= area.left &&
  box.top >= area.top &&
  box.right <= area.right &&
  box.bottom <= area.bottom;

/** Whether all of a box can be seen. It may lie between the buttons at the window's lower edge. */
const isUncovered = (box: Box, { surface, overlays }: Room) =>
  isWithin(box, surface) && !overlays.some((overlay) => boxesMeet(overlay, box));

const fitsInto = (box: Box, { left, top, right, bottom }: Box) =>
  box.right - box.left <= right - left && box.bottom - box.top <= bottom - top;

/** The shortest move that brings this stretch between the limits, or else its beginning. */
function wayInside(start: number, end: number, from: number, to: number, wanted: number) {
  if (start >= from && end <= to) return 0;
  const spare = to - from - (end - start);
  if (spare < 0) return from + MARGIN - start;
  const margin = Math.min(spare / 2, wanted);
  return start < from + margin ? from + margin - start : to - margin - end;
}

let highlight: ReturnType<typeof setTimeout> | undefined;

/** Moves the view to a node and highlights it for a moment. */
export function pointOutNode(id: string) {
  const node = canvas.getNode(id);
  if (!node) return;
  fitNodes([node]);
  canvas.selectConnection(undefined);
  canvas.highlight(id);
  clearTimeout(highlight);
  highlight = setTimeout(() => canvas.highlight(undefined), NODE_HIGHLIGHT_MS);
}

/** Moves the view to a connection with both of its nodes, and highlights it for a moment. */
export function pointOutConnection({ parentId, childId }: Connection) {
  const ends = canvas.getNodes([parentId, childId]);
  if (ends.length < 2) return ends[0] && pointOutNode(ends[0].id);
  fitNodes(ends);
  canvas.highlight(undefined);
  canvas.selectConnection({ parentId, childId });
  clearTimeout(highlight);
  highlight = setTimeout(() => canvas.selectConnection(undefined), CONNECTION_HIGHLIGHT_MS);
}
