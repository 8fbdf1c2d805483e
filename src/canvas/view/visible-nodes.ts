import { useEffect, useState } from 'react';
import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { keepLast } from '../../document/keep-last.ts';
import { getNodeBoxes } from '../../document/places/node-size.ts';
import { type Box, boxesMeet, toCanvasBox } from '../../document/places/points.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { type CanvasState, canvas, isOnlySelected } from '../../document/store.ts';
import { isDragging, useGestures } from '../activity/gesture-store.ts';
import { onFrame } from '../surface/on-frame.ts';
import { whenZoomRests } from '../surface/resting-zoom.ts';
import { surfaceSize } from '../surface/surface-element.ts';

export interface DrawnNode {
  id: string;
  /**
   * `full` is the whole card. `light` is only the picture, for nodes seen from far away that are neither
   * generating nor the only selected one, and for those that a zoom has just brought into view. `place`
   * is an empty element, for generating or several selected nodes that are out of sight and have not been
   * drawn yet.
   */
  form: 'full' | 'light' | 'place';
}

/** How many pixels around the window nodes are drawn too. */
const MARGIN = 240;
/**
 * The margin while zooming, with room for the title above a card. Zooming brings in many nodes that soon
 * leave again, so the others wait until it ends.
 */
const ZOOMING_MARGIN = 30;
/**
 * How many cards may appear (`NEW_CARDS`) or change their form (`CHANGED_CARDS`) in one frame while the
 * view moves, and how many at rest, so that neither a jump across the canvas nor a large selection
 * blocks the window.
 */
const NEW_CARDS = { full: 2, light: 12, place: 60 };
const CHANGED_CARDS = { full: 1, light: 0, place: 60 };
const AT_REST = { full: 6, light: 40, place: 120 };
/** The same at rest for cards that nobody waits for: they are out of sight, or only become lighter. */
const IN_TIME = { full: 2, light: 12, place: 120 };
/**
 * How many cards that are out of sight may be removed in one frame. Zooming in leaves hundreds behind.
 */
const REMOVED_CARDS = { full: 4, light: 30, place: 60 };

/** Between these two zooms, cards keep the form that they have, so that they don't flicker. */
const LIGHT_BELOW = 0.26;
const FULL_FROM = 0.32;

export const isLightweightNodeZoom = (zoom: number, wasLight: boolean) =>
  wasLight ? zoom < FULL_FROM : zoom <= LIGHT_BELOW;

/** The part of the canvas that is in view, with a margin in screen pixels. */
function viewBounds({ viewport }: Pick<CanvasState, 'viewport'>, margin = MARGIN): Box | undefined {
  const { width, height } = surfaceSize();
  if (!width || !height) return undefined;
  const drawn = { left: -margin, top: -margin, right: width + margin, bottom: height + margin };
  return toCanvasBox(drawn, viewport);
}

/** Whether the canvas has nodes, but none of them is in view. */
export function isOutOfSight({ nodes, viewport }: Pick<CanvasState, 'nodes' | 'viewport'>) {
  const window = viewBounds({ viewport }, 0);
  return (
    window !== undefined &&
    nodes.length > 0 &&
    !getNodeBoxes(nodes).some((box) => boxesMeet(box, window))
  );
}

/** The nodes to draw, in drawing order. The list follows the view and the selection. */
export function useDrawnNodes() {
  const [drawn, setDrawn] = useState<readonly DrawnNode[]>([]);
  useEffect(() => {
    let current: readonly DrawnNode[] = [];
    let known: KnownNodes = new Map();
    let isLight = false;
    let last: Pick<CanvasState, 'nodes' | 'viewport'> | undefined;
    let isZooming = false;
    const update = onFrame(() => {
      const state = canvas.getState();
      isLight = isLightweightNodeZoom(state.viewport.zoom, isLight);
      const isMoving = state.viewport !== last?.viewport || isDragging(useGestures.getState());
      // The zoom also changes when another project opens, but then the nodes are others too.
      if (state.nodes === last?.nodes && state.viewport.zoom !== last.viewport.zoom) {
        isZooming = true;
      }
      last = state;
      const wanted = wantedNodes(state, { isLight, isZooming, known });
      const next = changeGradually(wanted, known, { isMoving, isZooming });
      if (!isSame(current, next.drawn)) {
        current = next.drawn;
        known = new Map(current.map((node) => [node.id, node]));
        setDrawn(current);
      }
      if (!next.isComplete) update.ask();
    });
    const observer = new ResizeObserver(update.ask);
    observer.observe(document.documentElement);
    const unsubscribe = [
      whenZoomRests(() => {
        isZooming = false;
        update.ask();
      }),
      canvas.subscribe((state, before) => {
        const moved =
          state.viewport !== before.viewport ||
          state.nodes !== before.nodes ||
          state.selectedNodeIds !== before.selectedNodeIds;
        if (moved) update.ask();
        // Somebody who adds or reaches a card may type at once. The next frame can come too late.
        const [chosen, ...others] = state.selectedNodeIds;
        const isNew = state.selectedNodeIds !== before.selectedNodeIds && others.length === 0;
        if (isNew && chosen && known.get(chosen)?.form !== 'full') update.flush();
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

/** The ids of the nodes that keep their element when they are out of sight. */
const nodesToKeep = keepLast(
  (nodes: CanvasState['nodes'], selectedNodeIds: readonly string[], connecting?: string) =>
    new Set([...nodesAtWork(nodes), ...selectedNodeIds, connecting]),
);

/** The nodes that are drawn now, by id. */
type KnownNodes = ReadonlyMap<string, DrawnNode>;

interface WantedNode extends DrawnNode {
  /** The only selected node, which the next key may be for. It is drawn at once. */
  isAlone: boolean;
  /** Within the margin that counts while zooming. */
  isClose: boolean;
  /** It is still drawn, but no longer needed. */
  isLeft?: boolean;
}

interface Circumstances {
  /** The canvas is seen from far away. */
  isLight: boolean;
  isZooming: boolean;
  known: KnownNodes;
}

function wantedNodes(
  state: CanvasState,
  { isLight, isZooming, known }: Circumstances,
): WantedNode[] {
  const boxes = getNodeBoxes(state.nodes);
  const bounds = viewBounds(state);
  const closeBounds = viewBounds(state, ZOOMING_MARGIN);
  const connecting = useGestures.getState().connection?.nodeId;
  const wanted: WantedNode[] = [];
  const working = nodesAtWork(state.nodes);
  const kept = nodesToKeep(state.nodes, state.selectedNodeIds, connecting);
  // This runs in every frame of a movement, so nodes far away are skipped first.
  for (const [i, box] of boxes.entries()) {
    const isNear = !bounds || boxesMeet(box, bounds);
    const node = state.nodes[i] as WorkflowNode;
    const { id } = node;
    if (!isNear && !kept.has(id)) {
      const left = known.get(id);
      if (left) wanted.push({ id, form: left.form, isAlone: false, isClose: false, isLeft: true });
      continue;
    }
    const isAtWork = working.has(id);
    const isNew = isZooming && known.get(id)?.form !== 'full';
    const isSimple = isLight || (isNew && shownPicture(node) !== undefined);
    const isAlone = isOnlySelected(state, id);
    const isWhole = !isSimple || isAtWork || isAlone;
    const form = !isNear && !isAlone ? 'place' : isWhole ? 'full' : 'light';
    wanted.push({ id, form, isAlone, isClose: !closeBounds || boxesMeet(box, closeBounds) });
  }
  return wanted;
}

function changeGradually(
  wanted: readonly WantedNode[],
  known: KnownNodes,
  { isMoving, isZooming }: { isMoving: boolean; isZooming: boolean },
) {
  const appeared = { full: 0, light: 0, place: 0 };
  const removed = { full: 0, light: 0, place: 0 };
  const drawn: DrawnNode[] = [];
  let isComplete = true;
  for (const { isAlone, isClose, isLeft, ...node } of wanted) {
    const before = known.get(node.id);
    if (isLeft && removed[node.form] < REMOVED_CARDS[node.form]) {
      removed[node.form] += 1;
      continue;
    }
    if (isLeft) isComplete = false;
    const isDue = before !== undefined || isClose || !isZooming;
    const moving = before ? CHANGED_CARDS : NEW_CARDS;
    const atRest = isClose && before?.form !== 'full' ? AT_REST : IN_TIME;
    const most = isMoving ? moving : atRest;
    // A card that was drawn in full stays in full, since somebody may be writing in it.
    const isThere = before !== undefined && [before.form, 'place'].includes(node.form);
    if (isThere) drawn.push(before);
    else if (isAlone || (isDue && appeared[node.form] < most[node.form])) {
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
