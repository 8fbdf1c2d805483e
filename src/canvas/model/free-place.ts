import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from './node-index.ts';
import { getNodeBox, getRoomBelow } from './node-size.ts';

/** Between two nodes that come from the same connector. */
const GAP = 48;

/** The node where it was meant to stand, or below whatever stands there already. */
export function moveClear(node: WorkflowNode, nodes: readonly WorkflowNode[]): WorkflowNode {
  const index = indexNodes(nodes);
  const { left, right, top, bottom } = getNodeBox(node, index);
  const height = bottom - top + getRoomBelow(node);
  const column = nodes
    .map((other) => getNodeBox(other, index))
    .filter((box) => box.left < right && box.right > left)
    .sort((a, b) => a.top - b.top);
  let y = top;
  for (const box of column) if (box.top < y + height && box.bottom > y) y = box.bottom + GAP;
  return y === node.y ? node : { ...node, y };
}
