import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../node-index.ts';
import { getNodeBox, getRoomBelow } from './node-size.ts';

/** The vertical distance between two nodes. */
export const STACK_GAP = 48;

/** Moves the node down until it covers no other one. */
export function moveClear(node: WorkflowNode, nodes: readonly WorkflowNode[]): WorkflowNode {
  const index = indexNodes(nodes);
  const { left, right, top, bottom } = getNodeBox(node, index);
  const height = bottom - top + getRoomBelow(node);
  const column = nodes
    .map((other) => getNodeBox(other, index))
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
