import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { CARD_GAP, findRoom } from './find-room.ts';
import { frameAround } from './groups.ts';
import { getNodeBox, getNodesBounds, getRoomBelow } from './node-size.ts';
import type { Box, CanvasPoint } from './points.ts';

type Nodes = readonly WorkflowNode[];

// What somebody puts down stays there: `placeAtPoint`. Only where the application itself chooses the place, it
// looks for room: `placeNearby` and `placeInSight`.

/**
 * The nodes where somebody points. They make way for other cards only as long as they still lie under the
 * pointer.
 */
export function placeAtPoint(nodes: Nodes, others: Nodes, { x, y }: CanvasPoint): Nodes {
  const index = indexNodes(others);
  const { left, top, right, bottom } = getTakenBox(nodes, index);
  const width = right - left;
  // The room that is kept for a result below the cards is still empty, so the pointer may not end there.
  const shownHeight = getNodesBounds(nodes, index).bottom - top;
  const reach = {
    left: x - width,
    top: y - shownHeight,
    right: x + width,
    bottom: y + bottom - top,
  };
  return moveToRoom(nodes, others, { area: reach }) ?? moveOffSamePlace(nodes, others, STEP);
}

/** Two cards that all but touch look like one. Nobody but the person puts them down like that. */
const leastGap = CARD_GAP / 2;

/** The nodes in the nearest room to where they would stand best. */
export const placeNearby = (nodes: Nodes, others: Nodes, panelHeight = 0): Nodes =>
  moveToRoom(nodes, others, { panelHeight, leastGap }) ?? nodes;

/** What a person sees of the canvas. */
export interface Sight {
  visible: Box;
  middle: CanvasPoint;
  /** The height of the panel that opens below the only selected card. */
  panelHeight: number;
}

/** How far out of sight a place is looked for, step by step, as shares of the visible area's width. */
const WAYS_OUT = [1 / 16, 1 / 8, 1 / 4, 1 / 2];

/**
 * The nodes in the nearest room that is in sight, if possible with that for the panel below them. If there is
 * none, they go where the view has to move least to show them.
 */
export function placeInSight(
  nodes: Nodes,
  others: Nodes,
  { visible, panelHeight }: Pick<Sight, 'visible' | 'panelHeight'>,
): Nodes {
  const width = visible.right - visible.left;
  const outside = WAYS_OUT.map((share) => ({ area: widen(visible, share * width), panelHeight }));
  for (const room of [{ area: visible, panelHeight }, { area: visible }, ...outside]) {
    const placed = moveToRoom(nodes, others, { ...room, leastGap });
    if (placed) return placed;
  }
  return placeNearby(nodes, others, panelHeight);
}

const widen = ({ left, top, right, bottom }: Box, way: number): Box => ({
  left: left - way,
  top: top - way,
  right: right + way,
  bottom: bottom + way,
});

/** Moves the nodes together to the nearest place in this area where they cover no others. */
function moveToRoom(
  nodes: Nodes,
  others: Nodes,
  { panelHeight = 0, ...room }: { panelHeight?: number; area?: Box; leastGap?: number },
): Nodes | undefined {
  const index = indexNodes([...others, ...nodes]);
  const { bottom, ...box } = getTakenBox(nodes, index);
  const ownGroups = new Set(nodes.map(({ groupId }) => groupId));
  const units = Map.groupBy(others, ({ id, groupId }) =>
    groupId && !ownGroups.has(groupId) ? groupId : id,
  );
  const taken = [...units.values()].map((unit) => getTakenBox(unit, index));
  const way = findRoom({ ...box, bottom: bottom + panelHeight }, taken, room);
  return way && moveBy(nodes, Math.round(way.dx), Math.round(way.dy));
}

const moveBy = (nodes: Nodes, dx: number, dy: number): Nodes =>
  dx === 0 && dy === 0 ? nodes : nodes.map((node) => ({ ...node, x: node.x + dx, y: node.y + dy }));

/**
 * The box that nodes need together: with the frame of their group, and with the room that they take once they
 * have a result.
 */
export function getTakenBox(nodes: Nodes, index: NodeIndex): Box {
  const bounds = getNodesBounds(nodes, index);
  const bottoms = nodes.map((node) => getNodeBox(node, index).bottom + getRoomBelow(node));
  const box = { ...bounds, bottom: Math.max(...bottoms) };
  return nodes.length > 1 && nodes[0]?.groupId ? frameAround(box) : box;
}

const STEP = 20;

/** Moves nodes a little further while they lie upon others, or nearer to them than this, so that both can be seen. */
export function moveOffSamePlace(nodes: Nodes, others: Nodes, nearness = 1): Nodes {
  const isUpon = (way: number) =>
    nodes.some(({ x, y }) =>
      others.some((o) => Math.max(Math.abs(x + way - o.x), Math.abs(y + way - o.y)) < nearness),
    );
  let way = 0;
  while (isUpon(way)) way += STEP;
  return moveBy(nodes, way, way);
}
