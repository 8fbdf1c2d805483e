import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../../document/node-index.ts';
import { getNodeBox, getNodesBounds } from '../../document/places/node-size.ts';
import type { Box } from '../../document/places/points.ts';

interface Placed<Thing> {
  thing: Thing;
  box: Box;
}

const middleOf = (box: Box) => ({
  x: (box.left + box.right) / 2,
  y: (box.top + box.bottom) / 2,
});

/**
 * Sorts things into rows, and each row from left to right. A thing belongs to a row when it begins above
 * the middle of the row's first thing.
 */
function inRows<Thing>(placed: readonly Placed<Thing>[]): Thing[] {
  const rows: Placed<Thing>[][] = [];
  for (const next of placed.toSorted((a, b) => a.box.top - b.box.top)) {
    const row = rows.at(-1);
    if (row?.[0] && next.box.top < middleOf(row[0].box).y) row.push(next);
    else rows.push([next]);
  }
  return rows.flatMap((row) =>
    row.sort((a, b) => a.box.left - b.box.left).map(({ thing }) => thing),
  );
}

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
    order = inRows(placed).flatMap((unit) =>
      inRows(unit.map(({ id }, i) => ({ thing: id, box: getNodeBox(unit[i]!, index) }))),
    );
    orders.set(nodes, order);
  }
  return order;
}

export interface Direction {
  x: -1 | 0 | 1;
  y: -1 | 0 | 1;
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
    const ahead = (middle.x - startX) * x + (middle.y - startY) * y;
    const aside = x
      ? Math.max(0, box.top - here.bottom, here.top - box.bottom)
      : Math.max(0, box.left - here.right, here.left - box.right);
    if (node.id === from || ahead <= 0 || aside > ahead) continue;
    const distance = ahead + 2 * aside;
    if (!nearest || distance < nearest.distance) nearest = { id: node.id, distance };
  }
  return nearest?.id;
}
