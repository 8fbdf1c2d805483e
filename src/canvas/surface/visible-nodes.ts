import { useEffect, useState } from 'react';
import { isNodeAtWork, type Viewport, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { keepLast } from '../../document/keep-last.ts';
import { getNodeBoxes } from '../../document/places/node-size.ts';
import { type Box, boxesMeet, toCanvas } from '../../document/places/points.ts';
import { type CanvasState, canvas, isNodeSelected, isOnlySelected } from '../../document/store.ts';
import { isDragging, useGestures } from '../gestures/gesture-store.ts';
import { onFrame } from '../gestures/on-frame.ts';
import { surfaceSize } from './surface-element.ts';

export interface DrawnNode {
  id: string;
  /**
   * At a distance a node shows just its picture, unless it is at work or the only selected one. One that
   * is selected or at work keeps its place where it is out of sight and has not been seen yet.
   */
  form: 'full' | 'light' | 'place';
}

/** Pixels around the window in which nodes are drawn as well. */
const MARGIN = 240;
/** Zooming brings in new ones from all sides, and most of them are left behind again: they come later. */
const ZOOMING_MARGIN = 100;
/**
 * How many cards may appear in one frame, so that neither a jump across the canvas nor a large selection
 * stalls it. One that only changes its form can wait for the hand to rest, above all for less of it: who
 * zooms out often comes back at once.
 */
const NEW_CARDS = { full: 2, light: 20, place: 60 };
const CHANGED_CARDS = { full: 1, light: 0, place: 60 };
const AT_REST = { full: 6, light: 40, place: 120 };

/** Between the two, cards stay in the form they have, so that they don't flicker. */
const LIGHT_BELOW = 0.26;
const FULL_FROM = 0.32;

export const isLightweightNodeZoom = (zoom: number, wasLight: boolean) =>
  wasLight ? zoom < FULL_FROM : zoom <= LIGHT_BELOW;

/** The part of the canvas in which nodes are worth drawing; without a margin, that in sight. */
function viewBounds({ viewport }: Pick<CanvasState, 'viewport'>, margin = MARGIN): Box | undefined {
  const { width, height } = surfaceSize();
  if (!width || !height) return undefined;
  const start = toCanvas({ x: -margin, y: -margin }, viewport);
  const end = toCanvas({ x: width + margin, y: height + margin }, viewport);
  return { left: start.x, top: start.y, right: end.x, bottom: end.y };
}

/** Whether there are nodes, and none of them is in the window. */
export function isOutOfSight({ nodes, viewport }: Pick<CanvasState, 'nodes' | 'viewport'>) {
  const window = viewBounds({ viewport }, 0);
  return (
    window !== undefined &&
    nodes.length > 0 &&
    !getNodeBoxes(nodes).some((box) => boxesMeet(box, window))
  );
}

/** Which nodes are drawn, in drawing order, kept up to date while the canvas moves. */
export function useDrawnNodes() {
  const [drawn, setDrawn] = useState<readonly DrawnNode[]>([]);
  useEffect(() => {
    let current: readonly DrawnNode[] = [];
    let isLight = false;
    let viewport: Viewport | undefined;
    const update = onFrame(() => {
      const state = canvas.getState();
      isLight = isLightweightNodeZoom(state.viewport.zoom, isLight);
      const wanted = wantedNodes(state, isLight);
      const isMoving = state.viewport !== viewport || isDragging(useGestures.getState());
      const isZooming = viewport !== undefined && state.viewport.zoom !== viewport.zoom;
      const next = appearGradually(wanted, current, { isMoving, isZooming });
      viewport = state.viewport;
      if (!isSame(current, next.drawn)) {
        current = next.drawn;
        setDrawn(current);
      }
      if (!next.isComplete) update.ask();
    });
    const observer = new ResizeObserver(update.ask);
    observer.observe(document.documentElement);
    const unsubscribe = [
      canvas.subscribe((state, before) => {
        const moved =
          state.viewport !== before.viewport ||
          state.nodes !== before.nodes ||
          state.selectedNodeIds !== before.selectedNodeIds;
        if (moved) update.ask();
      }),
      useGestures.subscribe(({ connection }, before) => {
        if (connection?.nodeId !== before.connection?.nodeId) update.ask();
      }),
    ];
    update.ask();
    update.flush();
    return () => {
      observer.disconnect();
      update.cancel();
      for (const stop of unsubscribe) stop();
    };
  }, []);
  return drawn;
}

const nodesAtWork = keepLast(
  (nodes: CanvasState['nodes']) => new Set(nodes.filter(isNodeAtWork).map(({ id }) => id)),
);

interface WantedNode extends DrawnNode {
  /** In sight, or about to be. */
  isClose: boolean;
}

function wantedNodes(state: CanvasState, isLight: boolean): WantedNode[] {
  const boxes = getNodeBoxes(state.nodes);
  const bounds = viewBounds(state);
  const closeBounds = viewBounds(state, ZOOMING_MARGIN);
  const connecting = useGestures.getState().connection?.nodeId;
  const wanted: WantedNode[] = [];
  const working = nodesAtWork(state.nodes);
  const isKept = (id: string) => working.has(id) || isNodeSelected(state, id) || id === connecting;
  // In every frame of a movement, and on a large canvas most of them are far away.
  for (const [i, box] of boxes.entries()) {
    const isNear = !bounds || boxesMeet(box, bounds);
    const { id } = state.nodes[i] as WorkflowNode;
    if (!isNear && !isKept(id)) continue;
    const isAtWork = working.has(id);
    const isWhole = !isLight || isAtWork || isOnlySelected(state, id);
    const form = !isNear ? 'place' : isWhole ? 'full' : 'light';
    wanted.push({ id, form, isClose: !closeBounds || boxesMeet(box, closeBounds) });
  }
  return wanted;
}

function appearGradually(
  wanted: readonly WantedNode[],
  current: readonly DrawnNode[],
  { isMoving, isZooming }: { isMoving: boolean; isZooming: boolean },
) {
  const known = new Map(current.map((node) => [node.id, node]));
  const appeared = { full: 0, light: 0, place: 0 };
  const drawn: DrawnNode[] = [];
  let isComplete = true;
  for (const { isClose, ...node } of wanted) {
    const before = known.get(node.id);
    const isDue = before !== undefined || isClose || !isZooming;
    const most = !isMoving ? AT_REST : before ? CHANGED_CARDS : NEW_CARDS;
    // What was seen stays whole: somebody may be writing in it.
    const isThere = before !== undefined && [before.form, 'place'].includes(node.form);
    if (isThere) drawn.push(before);
    else if (isDue && appeared[node.form] < most[node.form]) {
      appeared[node.form] += 1;
      drawn.push(node);
    } else {
      isComplete = false;
      if (before) drawn.push(before);
    }
  }
  return { drawn, isComplete };
}

const isSame = (a: readonly DrawnNode[], b: readonly DrawnNode[]) =>
  a.length === b.length && a.every((node, i) => node === b[i]);
