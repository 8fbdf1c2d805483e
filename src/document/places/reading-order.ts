import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { getNodeBox } from './node-size.ts';
import type { Box } from './points.ts';

interface Placed<Thing> {
  thing: Thing;
  box: Box;
}

/** Whether two boxes lie beside each other for at least half the height of the lower one. */
function areInOneRow({ box: a }: Placed<unknown>, { box: b }: Placed<unknown>) {
  const shared = Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top);
  return shared >= Math.min(a.bottom - a.top, b.bottom - b.top) / 2;
}

/** Sorts things into rows, and each row from left to right. */
export function sortInRows<Thing>(placed: readonly Placed<Thing>[]): Thing[] {
  const rows: Placed<Thing>[][] = [];
  for (const next of placed.toSorted((a, b) => a.box.top - b.box.top)) {
    const row = rows.at(-1);
    if (row?.every((member) => areInOneRow(member, next))) row.push(next);
    else rows.push([next]);
  }
  return rows.flatMap((row) =>
    row.sort((a, b) => a.box.left - b.box.left).map(({ thing }) => thing),
  );
}

/** The nodes row by row, from left to right. */
export const inReadingOrder = (
  nodes: readonly WorkflowNode[],
  index: NodeIndex = indexNodes(nodes),
) => sortInRows(nodes.map((node) => ({ thing: node, box: getNodeBox(node, index) })));
