import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { getNodeBox, getRoomBelow } from './node-size.ts';
import type { Box } from './points.ts';
import { LEAST_WIDTH } from './resize-nodes.ts';

/** The vertical distance between two nodes. */
export const STACK_GAP = 48;

/** The box of a node with the room that it will take once it has a result. */
function getGrownBox(node: WorkflowNode, nodes: NodeIndex): Box {
  const box = getNodeBox(node, nodes);
  const room = getRoomBelow(node);
  return room > 0 ? { ...box, bottom: box.bottom + room } : box;
}

/** Moves the node down until it covers no other one. */
export function moveClear(node: WorkflowNode, nodes: readonly WorkflowNode[]): WorkflowNode {
  const index = indexNodes(nodes);
  const { left, right, top, bottom } = getGrownBox(node, index);
  const height = bottom - top;
  const column = nodes
    .map((other) => getGrownBox(other, index))
    .filter((box) => box.left < right && box.right > left)
    .sort((a, b) => a.top - b.top);
  let y = top;
  for (const box of column) if (box.top < y + height && box.bottom > y) y = box.bottom + STACK_GAP;
  return y === node.y ? node : { ...node, y };
}

/** Moves the nodes down together until they cover no others. */
export function moveAllClear(
  nodes: readonly WorkflowNode[],
  others: readonly WorkflowNode[],
): readonly WorkflowNode[] {
  const distance = Math.max(...nodes.map((node) => moveClear(node, others).y - node.y));
  if (distance <= 0) return nodes;
  const lower = nodes.map((node) => ({ ...node, y: node.y + distance }));
  return moveAllClear(lower, others);
}

const DIRECTIONS = [
  { x: 0, y: 1 },
  { x: 1, y: 0 },
  { x: -1, y: 0 },
  { x: 0, y: -1 },
] as const;

/** Moves the nodes together to the nearest place below, beside or above where they cover no others. */
export function moveToNearestRoom(
  nodes: readonly WorkflowNode[],
  others: readonly WorkflowNode[],
): readonly WorkflowNode[] {
  const index = indexNodes(others);
  const taken = others.map((other) => getGrownBox(other, index));
  const own = nodes.map((node) => getGrownBox(node, index));
  const ways = DIRECTIONS.map(({ x, y }) => {
    const length = measureWayOut(own, taken, { x, y });
    return { x: x * length, y: y * length, length };
  });
  const { x, y, length } = ways.reduce((best, way) => (way.length < best.length ? way : best));
  return length === 0 ? nodes : nodes.map((node) => ({ ...node, x: node.x + x, y: node.y + y }));
}

/** How far the boxes have to move in a direction until they cover none of the others. */
function measureWayOut(
  own: readonly Box[],
  taken: readonly Box[],
  { x, y }: { x: number; y: number },
) {
  const [start, end, from, to] = x
    ? (['left', 'right', 'top', 'bottom'] as const)
    : (['top', 'bottom', 'left', 'right'] as const);
  /** The stretches of the way on which one of the boxes covers another. */
  const blocked: [from: number, to: number][] = [];
  for (const box of own) {
    for (const other of taken) {
      if (box[from] >= other[to] || box[to] <= other[from]) continue;
      const [back, ahead] = [other[start] - box[end], other[end] - box[start]];
      blocked.push(x + y > 0 ? [back, ahead] : [-ahead, -back]);
    }
  }
  blocked.sort((a, b) => a[0] - b[0]);
  let way = 0;
  let blockedUntil = 0;
  let next = 0;
  while (true) {
    for (; next < blocked.length && blocked[next]![0] < way; next += 1) {
      blockedUntil = Math.max(blockedUntil, blocked[next]![1]);
    }
    if (blockedUntil <= way) return way;
    way = blockedUntil + STACK_GAP;
  }
}

/** Where a node covers no other: near the point that somebody has aimed at, or else further down. */
export const withRoom = (node: WorkflowNode, nodes: readonly WorkflowNode[], isAimed: boolean) =>
  isAimed ? (moveToNearestRoom([node], nodes)[0] as WorkflowNode) : moveClear(node, nodes);

/**
 * The width with which a card that gets taller by a change still leaves those below it uncovered. Empty if
 * it covers no more than before.
 */
export function keepOffOthers(
  node: WorkflowNode,
  change: NodePatch,
  nodes: readonly WorkflowNode[],
): Pick<NodePatch, 'customWidth'> {
  const index = indexNodes(nodes);
  const before = getNodeBox(node, index);
  const { left, right, top, bottom } = getNodeBox({ ...node, ...change }, index);
  const tops = nodes
    .map((other) => getNodeBox(other, index))
    .filter((box) => box.left < right && box.right > left)
    .filter((box) => box.top >= before.bottom && box.top < bottom)
    .map((box) => box.top);
  if (tops.length === 0) return {};
  const room = Math.min(...tops) - STACK_GAP - top;
  const width = Math.round(((right - left) * room) / (bottom - top));
  return { customWidth: Math.max(LEAST_WIDTH, width) };
}
