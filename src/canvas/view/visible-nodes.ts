import { useEffect, useState } from 'react';
import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { keepLast } from '../../document/keep-last.ts';
import { getNodeBoxes } from '../../document/places/node-size.ts';
import { type Box, boxesMeet, toCanvasBox } from '../../document/places/points.ts';
import { type CanvasState, canvas, isOnlySelected } from '../../document/store.ts';
import { isDragging, useGestures } from '../activity/gesture-store.ts';
import { onFrame } from '../surface/on-frame.ts';
import { whenZoomRests } from '../surface/resting-zoom.ts';
import { surfaceSize } from '../surface/surface-element.ts';

export interface DrawnNode {
  id: string;
  /**
   * `full` is the whole card. `light` is only the picture, for nodes seen from far away and for those that
   * a zoom has just brought into view, unless they are generating, have failed or are the only selected one.
   * `place` is an empty element, for generating or several selected nodes that are out of sight and have not
   * been drawn yet.
   */
  form: 'full' | 'light' | 'place';
}

/** How many pixels around the window nodes are drawn too. */
const MARGIN = 240;
/**
 * How many cards of each form may appear, change or go in one frame, so that neither a jump across the canvas
 * nor a large selection blocks the window. While the view moves, no card changes its form.
 */
const IN_A_FRAME = { full: 3, light: 20, place: 60 };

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
      const next = drawNext(state, { isLight, isMoving, isZooming, known });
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

/** The ids of the nodes that keep their element when they are out of sight. */
const nodesToKeep = keepLast(
  (nodes: CanvasState['nodes'], selectedNodeIds: readonly string[], connecting?: string) =>
    new Set([...nodes.filter(isNodeAtWork).map(({ id }) => id), ...selectedNodeIds, connecting]),
);

/** The nodes that are drawn now, by id. */
type KnownNodes = ReadonlyMap<string, DrawnNode>;

interface Circumstances {
  /** The canvas is seen from far away. */
  isLight: boolean;
  isMoving: boolean;
  isZooming: boolean;
  known: KnownNodes;
}

/** The nodes to draw in this frame, and whether these are all that are wanted in the end. */
function drawNext(state: CanvasState, { isLight, isMoving, isZooming, known }: Circumstances) {
  const bounds = viewBounds(state);
  const kept = nodesToKeep(
    state.nodes,
    state.selectedNodeIds,
    useGestures.getState().connection?.nodeId,
  );
  const room = { ...IN_A_FRAME };
  const drawn: DrawnNode[] = [];
  let isComplete = true;
  for (const [i, box] of getNodeBoxes(state.nodes).entries()) {
    const isNear = !bounds || boxesMeet(box, bounds);
    const { id, status } = state.nodes[i] as WorkflowNode;
    const before = known.get(id);
    // This runs in every frame of a movement, so nodes far away are skipped first.
    if (!isNear && !before && !kept.has(id)) continue;

    // The next key may be for the only selected node, so that is drawn at once.
    const isAlone = isOnlySelected(state, id);
    const isSimple = isLight || (isZooming && before?.form !== 'full');
    const isAtRest = status === 'idle' || status === 'success';
    const inSight = isSimple && isAtRest && !isAlone ? 'light' : 'full';
    const outOfSight = kept.has(id) ? (before?.form ?? 'place') : undefined;
    const form = isNear || isAlone ? inSight : outOfSight;
    if (before && before.form === form) {
      drawn.push(before);
      continue;
    }
    const mustStay = isMoving && form && before && before.form !== 'place';
    const isDue = isAlone || (!mustStay && room[form ?? before!.form]-- > 0);
    const next = isDue ? form && { id, form } : before;
    if (next) drawn.push(next);
    if (!isDue) isComplete = false;
  }
  return { drawn, isComplete };
}

const isSame = (a: readonly DrawnNode[], b: readonly DrawnNode[]) =>
  a.length === b.length && a.every((node, i) => node === b[i]);
