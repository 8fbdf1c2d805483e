import { useEffect, useState } from 'react';
import { isNodeAtWork } from '../../../shared/workflow-node.ts';
import { useGestures } from '../gestures/gesture-store.ts';
import { onFrame } from '../gestures/on-frame.ts';
import type { NodeIndex } from '../model/node-index.ts';
import { indexNodes } from '../model/node-index.ts';
import { getNodeBox } from '../model/node-size.ts';
import { type Box, boxesMeet, toCanvas } from '../model/points.ts';
import { type CanvasState, canvas, isNodeSelected } from '../store.ts';
import { surfaceSize } from './surface-element.ts';

export interface DrawnNode {
  id: string;
  /** At a distance a node shows just its picture. */
  isLight: boolean;
}

/** Pixels around the window in which nodes are drawn as well. */
const MARGIN = 240;
/** How many cards may appear in one frame, so that a jump across the canvas never stalls it. */
const NEW_FULL_CARDS = 6;
const NEW_LIGHT_CARDS = 60;

/** Between the two, cards stay in the form they have, so that they don't flicker. */
const LIGHT_BELOW = 0.26;
const FULL_FROM = 0.32;

export const isLightweightNodeZoom = (zoom: number, wasLight: boolean) =>
  wasLight ? zoom < FULL_FROM : zoom <= LIGHT_BELOW;

/** The part of the canvas in which nodes are worth drawing. */
export function viewBounds({ viewport }: Pick<CanvasState, 'viewport'>): Box | undefined {
  const { width, height } = surfaceSize();
  if (!width || !height) return undefined;
  const start = toCanvas({ x: -MARGIN, y: -MARGIN }, viewport);
  const end = toCanvas({ x: width + MARGIN, y: height + MARGIN }, viewport);
  return { left: start.x, top: start.y, right: end.x, bottom: end.y };
}

/** Which nodes are drawn, in drawing order, kept up to date while the canvas moves. */
export function useDrawnNodes() {
  const [drawn, setDrawn] = useState<readonly DrawnNode[]>([]);
  useEffect(() => {
    let current: readonly DrawnNode[] = [];
    let isLight = false;
    const update = onFrame(() => {
      const state = canvas.getState();
      isLight = isLightweightNodeZoom(state.viewport.zoom, isLight);
      const wanted = wantedNodes(state, isLight);
      const next = appearGradually(wanted, current);
      if (!isSame(current, next)) {
        current = next;
        setDrawn(next);
      }
      if (next.length < wanted.length) update.ask();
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

export function wantedNodes(state: CanvasState, isLight: boolean): DrawnNode[] {
  const index: NodeIndex = indexNodes(state.nodes);
  const bounds = viewBounds(state);
  const connecting = useGestures.getState().connection?.nodeId;
  return state.nodes.flatMap((node) => {
    const isBusy = isNodeSelected(state, node.id) || isNodeAtWork(node);
    const isNear = !bounds || boxesMeet(getNodeBox(node, index), bounds);
    if (!isBusy && !isNear && node.id !== connecting) return [];
    return { id: node.id, isLight: isLight && !isBusy };
  });
}

function appearGradually(wanted: readonly DrawnNode[], current: readonly DrawnNode[]) {
  const known = new Map(current.map((node) => [node.id, node.isLight]));
  let full = NEW_FULL_CARDS;
  let light = NEW_LIGHT_CARDS;
  return wanted.flatMap((node) => {
    const before = known.get(node.id);
    if (before === node.isLight) return node;
    const hasRoom = node.isLight ? light-- > 0 : full-- > 0;
    if (hasRoom) return node;
    return before === undefined ? [] : { id: node.id, isLight: before };
  });
}

const isSame = (a: readonly DrawnNode[], b: readonly DrawnNode[]) =>
  a.length === b.length &&
  a.every((node, i) => node.id === b[i]?.id && node.isLight === b[i]?.isLight);
