import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { compareCalloutCodes } from '../inputs/callouts.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { CARD_GAP, EVERYWHERE, findRoom, type RoomWishes } from './find-room.ts';
import { frameAround } from './groups.ts';
import { getNodeBox, getNodesBounds, getRoomBelow, NODE_GAP } from './node-size.ts';
import { type Box, boxesMeet, boxHolds, type CanvasPoint } from './points.ts';
import { areInOneRow } from './reading-order.ts';

/*
 * Where new cards stand:
 *
 * What somebody puts down stays there (`placeAtPoint`). All else goes on in reading order after the card that it belongs to:
 * the original of a corrected copy, the last one made from the same card or by the same agent, or else the newest in sight
 * (`placeAfter`). Where no card is in sight, the new one stands in the middle (`placeInSight`).
 *
 * It goes on right of that card, on its line. Where the window or another card ends the line, a new one begins below the
 * first of its cards that is in sight. If there is no room for that, the line goes on as long as the window can show all of
 * it. So does that of a single card if the room below is out of sight.
 *
 * The first card that is made from another stands beside it or below it (`placeMadeFrom`), and its inputs on its left
 * (`placeInputs`). Several cards keep their arrangement and move together.
 */

type Nodes = readonly WorkflowNode[];

/** What a person sees of the canvas. */
export interface Sight {
  visible: Box;
  middle: CanvasPoint;
  /** The height of the panel that opens below the only selected card. */
  panelHeight: number;
}

/** The space beside a card that somebody puts into a hole between others. Photos stand 15 apart. */
const GAP_IN_HOLE = 12;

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
  return (
    moveToRoom(nodes, others, { area: reach }) ??
    moveToRoom(nodes, others, { area: reach, gap: GAP_IN_HOLE }) ??
    moveOffSamePlace(nodes, others, STEP)
  );
}

/** The newest card. Its number tells, since a copy stands with its original and has the same. */
export const findNewest = (nodes: Nodes) =>
  nodes.toSorted((a, b) => compareCalloutCodes(a.calloutCode ?? '', b.calloutCode ?? '')).at(-1);

/** The newest card whose middle is in sight. */
export const findNewestInSight = (nodes: Nodes, { visible }: Sight) =>
  findNewest(nodes.filter((node) => hasMiddleIn(visible, getNodeBox(node, indexNodes(nodes)))));

const hasMiddleIn = (area: Box, { left, top, right, bottom }: Box) =>
  boxHolds(area, { x: (left + right) / 2, y: (top + bottom) / 2 });

interface LineWishes {
  visible?: Box | undefined;
  gap?: number;
  /** The cards that can stand on the same line. */
  family?: Nodes;
}

/** The nodes after the last card that they belong to. */
export function placeAfter(
  nodes: Nodes,
  others: Nodes,
  last: WorkflowNode,
  { visible = EVERYWHERE, gap = CARD_GAP, family = others }: LineWishes = {},
): Nodes {
  const index = indexNodes([...others, ...nodes]);
  const group = family.filter(({ groupId }) => groupId && groupId === last.groupId);
  const { right } = getTakenBox([last, ...group], index);
  const lift = findOnLine(nodes).y - getNodesBounds(nodes, index).top;
  const next = ifFree(moveTo(nodes, { x: right + gap, y: last.y - lift }), others);
  const nextBox = next && getNodesBounds(next, index);
  if (nextBox && nextBox.left >= visible.left && nextBox.right <= visible.right) return next;

  const line = findLine(last, family, index);
  const lineBox = getTakenBox(line, index);
  const seen = line.filter((card) => hasMiddleIn(visible, getNodeBox(card, index)));
  const { left } = getNodesBounds(seen.length > 0 ? seen : line, index);
  const below = moveTo(nodes, { x: left, y: lineBox.bottom + CARD_GAP });
  const { top } = getTakenBox(below, index);
  const findBelow = (area: Box) => moveToRoom(below, others, { area: { ...area, top }, leastGap });
  // The first card in sight may reach out of it.
  const sight = { ...visible, left: Math.min(left, visible.left) };
  const canShowLine = nextBox && nextBox.right - lineBox.left <= visible.right - visible.left;
  return (
    (seen.length > 0 && findBelow(sight)) ||
    (line.length > 1 && ifFree(below, others)) ||
    (canShowLine && next) ||
    findBelow(EVERYWHERE) ||
    below
  );
}

/** Which of several nodes stands on the line: the result of a recipe, or else the first. */
const findOnLine = (nodes: Nodes) =>
  nodes.findLast(({ parentIds }) => nodes.some(({ id }) => parentIds.includes(id))) ?? nodes[0]!;

/**
 * Nodes that are made from a card. They go on after what was made from it before, or from the card before it in its row.
 * The first ones stand beside it or below it, or else in the nearest room that is not on its left.
 */
export function placeMadeFrom(
  source: WorkflowNode,
  nodes: Nodes,
  others: Nodes,
  visible?: Box,
): Nodes {
  const index = indexNodes(others);
  const { left, bottom } = getTakenBox([source], index);
  const madeFrom = ({ id }: WorkflowNode) =>
    others.filter(({ parentIds }) => parentIds.includes(id));
  const beside = ifFree(nodes, others);
  const made = madeFrom(source);
  // In the midst of other cards, the room for what is made from one may be far away.
  const last = cardsNear(source, made, index).at(-1) ?? (beside ? undefined : made.at(-1));
  if (last) return placeAfter(nodes, others, last, { visible, family: made });
  const before = others.find(
    (node) => node.parentIds[0] === source.parentIds[0] && isRightBefore(node, source, index),
  );
  const row = before ? cardsNear(before, madeFrom(before), index) : [];
  const { right, top } = getNodesBounds(row, index);
  const onRow = { x: Math.max(left, right + leastGap), y: top };
  const start = moveTo(nodes, { x: left, y: source.y });
  return (
    (row.length > 0 && ifFree(moveTo(nodes, onRow), others)) ||
    beside ||
    ifFree(moveTo(nodes, { x: left, y: bottom + CARD_GAP }), others) ||
    moveToRoom(start, others, { area: { ...EVERYWHERE, left }, leastGap }) ||
    start
  );
}

/**
 * Nodes that stand on the left of the card that uses them, or in the nearest room to there. They go on below its other
 * inputs.
 */
export function placeInputs(user: WorkflowNode, nodes: Nodes, others: Nodes): Nodes {
  const index = indexNodes(others);
  const inputs = others.filter(({ id }) => user.parentIds.includes(id));
  const last = cardsNear(user, inputs, index).at(-1);
  if (!last) return placeNearby(nodes, others);
  return beginLine(nodes, others, { x: last.x, y: getTakenBox([last], index).bottom });
}

/** The nodes in a column from this point on. */
export function stackNodes(nodes: Nodes, { x, y }: CanvasPoint, index: NodeIndex): Nodes {
  let top = y;
  return nodes.map((node) => {
    const placed = { ...node, x, y: top };
    top = getTakenBox([placed], index).bottom + CARD_GAP;
    return placed;
  });
}

/** A card with all those of a family that stand on its line. */
function findLine(card: WorkflowNode, family: Nodes, index: NodeIndex) {
  const line = new Set([card]);
  // What is added during the loop is visited, too.
  for (const one of line)
    for (const node of family)
      if (isRightBefore(node, one, index) || isRightBefore(one, node, index)) line.add(node);
  return [...line];
}

/** Whether a node stands right before a card in its row. An input of the card may stand higher or lower. */
function isRightBefore(node: WorkflowNode, card: WorkflowNode, index: NodeIndex) {
  const [before, box] = [getNodeBox(node, index), getNodeBox(card, index)];
  const gap = box.left - before.right;
  const isBeside = gap >= 0 && gap <= NODE_GAP;
  return isBeside && (areInOneRow(before, box) || card.parentIds.includes(node.id));
}

/** Somebody has taken a card elsewhere if it stands further than this from those that it belongs to. */
const REACH = 800;

/** Those of these cards that still stand near the first one, or near another of them. */
function cardsNear(first: WorkflowNode, cards: Nodes, index: NodeIndex) {
  const near = [first];
  for (const card of cards) {
    const { left, top, right, bottom } = getNodeBox(card, index);
    const reach = {
      left: left - REACH,
      top: top - REACH,
      right: right + REACH,
      bottom: bottom + REACH,
    };
    if (near.some((other) => boxesMeet(getNodeBox(other, index), reach))) near.push(card);
  }
  return near.slice(1);
}

/** The nodes where they are, if that is free. */
const ifFree = (nodes: Nodes, others: Nodes) =>
  moveToRoom(nodes, others, { area: getTakenBox(nodes, indexNodes(others)), leastGap });

/** The nodes below this point, or in the nearest room right of there or further down. */
function beginLine(nodes: Nodes, others: Nodes, { x, y }: CanvasPoint) {
  const start = moveTo(nodes, { x, y: y + CARD_GAP });
  const { left, top } = getTakenBox(start, indexNodes([...others, ...start]));
  return moveToRoom(start, others, { area: { ...EVERYWHERE, left, top }, leastGap }) ?? start;
}

/** Two cards that all but touch look like one. Nobody but the person puts them down like that. */
const leastGap = CARD_GAP / 2;

/** The nodes in the nearest room to where they would stand best. */
export const placeNearby = (nodes: Nodes, others: Nodes): Nodes =>
  moveToRoom(nodes, others, { leastGap }) ?? nodes;

/** Each of the nodes where it was to stand, or in the nearest room if that place was taken meanwhile. */
export function keepPlaces(nodes: Nodes, others: Nodes): Nodes {
  const kept: WorkflowNode[] = [];
  for (const node of nodes) kept.push(...(moveToRoom([node], [...others, ...kept], {}) ?? [node]));
  return kept;
}

/** The nodes in the nearest room to the middle of what is seen, if possible with that for the panel below them. */
export function placeInSight(nodes: Nodes, others: Nodes, { visible, middle, panelHeight }: Sight) {
  const centred = centreNodesOn(nodes, middle);
  // What is taller than the view begins at its upper edge.
  const { top } = getNodesBounds(centred, indexNodes(nodes));
  const wished = moveBy(centred, 0, Math.max(0, visible.top - top));
  return (
    moveToRoom(wished, others, { area: visible, panelHeight, leastGap }) ??
    moveToRoom(wished, others, { area: visible, leastGap }) ??
    moveToRoom(wished, others, { panelHeight, leastGap }) ??
    wished
  );
}

/** Moves the nodes together to the nearest place in this area where they cover no others. */
function moveToRoom(
  nodes: Nodes,
  others: Nodes,
  { panelHeight = 0, ...room }: RoomWishes & { panelHeight?: number },
): Nodes | undefined {
  const index = indexNodes([...others, ...nodes]);
  const { bottom, ...box } = getTakenBox(nodes, index);
  const taken = getTakenBoxes(nodes, others, index);
  const way = findRoom({ ...box, bottom: bottom + panelHeight }, taken, room);
  if (!way) return undefined;
  return way.dx === 0 && way.dy === 0 ? nodes : moveBy(nodes, way.dx, way.dy);
}

/** The boxes that the others take. A group keeps all of its frame, unless the nodes belong to it. */
function getTakenBoxes(nodes: Nodes, others: Nodes, index: NodeIndex) {
  const ownGroups = new Set(nodes.map(({ groupId }) => groupId));
  const units = Map.groupBy(others, ({ id, groupId }) =>
    groupId && !ownGroups.has(groupId) ? groupId : id,
  );
  return [...units.values()].map((unit) => getTakenBox(unit, index));
}

/** Moves the nodes together, so that their middle is at this point. */
export function centreNodesOn(nodes: Nodes, { x, y }: CanvasPoint) {
  const { left, top, right, bottom } = getNodesBounds(nodes, indexNodes(nodes));
  return moveTo(nodes, { x: x - (right - left) / 2, y: y - (bottom - top) / 2 });
}

/** Moves the nodes together, so that their upper left corner is at this point. */
function moveTo(nodes: Nodes, { x, y }: CanvasPoint) {
  const { left, top } = getNodesBounds(nodes, indexNodes(nodes));
  return moveBy(nodes, x - left, y - top);
}

// Between two pixels, cards would be drawn blurred.
const moveBy = (nodes: Nodes, dx: number, dy: number): Nodes =>
  nodes.map((node) => ({ ...node, x: Math.round(node.x + dx), y: Math.round(node.y + dy) }));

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
  return way === 0 ? nodes : moveBy(nodes, way, way);
}
