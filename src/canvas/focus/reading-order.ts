/*
 * Puts nodes into a linear reading order and finds the neighbour of a node in a given direction.
 * Both work on the boxes of the nodes, so card sizes count as well as positions. The order is
 * worked out in two passes, first among groups and single nodes, then inside each group.
 */
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../../document/node-index.ts';
import { getNodeBox, getNodesBounds } from '../../document/places/node-size.ts';
import type { Box } from '../../document/places/points.ts';
import { sortInRows } from '../../document/places/reading-order.ts';
import type { Direction } from '../../ui/arrow-keys.ts';

const middleOf = (box: Box) => ({
  x: (box.left + box.right) / 2,
  y: (box.top + box.bottom) / 2,
});

/**
 * Keyed by the array itself, so a changed list must be a new array; one altered in place would
 * still get its old order.
 */
const orders = new WeakMap<readonly WorkflowNode[], readonly string[]>();

/** The ids of the nodes in reading order. The nodes of a group stay together. */
export function readingOrder(nodes: readonly WorkflowNode[]) {
  let order = orders.get(nodes);
  if (!order) {
    const index = indexNodes(nodes);
    const units = Map.groupBy(nodes, ({ id, groupId }) => groupId ?? id);
    const placed = [...units.values()].map((thing) => ({
      thing,
      box: getNodesBounds(thing, index),
    }));
    order = sortInRows(placed).flatMap((unit) =>
      sortInRows(unit.map(({ id }, i) => ({ thing: id, box: getNodeBox(unit[i]!, index) }))),
    );
    orders.set(nodes, order);
  }
  return order;
}

/** The nearest node in this direction. */
export function nodeTowards(
  { x, y }: Direction,
  from: string,
  candidates: readonly WorkflowNode[],
  index: NodeIndex,
) {
  const start = index.get(from);
  if (!start) return undefined;
  const here = getNodeBox(start, index);
  const { x: startX, y: startY } = middleOf(here);
  let nearest: { id: string; distance: number } | undefined;
  for (const node of candidates) {
    const box = getNodeBox(node, index);
    const middle = middleOf(box);
    // Distance between the middles along the direction; zero or less means the node is not ahead.
    const ahead = (middle.x - startX) * x + (middle.y - startY) * y;
    // The gap between facing edges across the direction, 0 when the boxes overlap there.
    const aside = x
      ? Math.max(0, box.top - here.bottom, here.top - box.bottom)
      : Math.max(0, box.left - here.right, here.left - box.right);
    if (node.id === from || ahead <= 0 || aside > ahead) continue;
    // A sideways gap counts double: 300 ahead with a gap of 50 gives 400 and loses to 350 straight
    // ahead. On a tie, the earlier candidate stays.
    const distance = ahead + 2 * aside;
    if (!nearest || distance < nearest.distance) nearest = { id: node.id, distance };
  }
  return nearest?.id;
}
