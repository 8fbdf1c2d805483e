import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { getNodeBox } from './node-size.ts';
import type { Box } from './points.ts';

interface Placed<Thing> {
  thing: Thing;
  box: Box;
}

/** Whether two boxes lie beside each other for at least half the height of the lower one. */
export function areInOneRow(a: Box, b: Box) {
  const shared = Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top);
  return shared >= Math.min(a.bottom - a.top, b.bottom - b.top) / 2;
}

/**
 * For a row that reaches too far down: where to divide it. That is at its widest step, from this index on, as
 * cards on nearly one level belong together.
 */
function startOfNextRow(row: readonly Placed<unknown>[], from: number) {
  const stepTo = (index: number) => row[index]!.box.top - row[index - 1]!.box.top;
  let start = row.length - 1;
  for (let index = start - 1; index >= from; index--)
    if (stepTo(index) > stepTo(start)) start = index;
  return start;
}

/** Sorts things into rows, and each row from left to right. */
export function sortInRows<Thing>(placed: readonly Placed<Thing>[]): Thing[] {
  let row: Placed<Thing>[] = [];
  const rows = [row];
  for (const next of placed.toSorted((a, b) => a.box.top - b.box.top)) {
    row.push(next);
    const lastAbove = row.findLastIndex(({ box }) => !areInOneRow(box, next.box));
    if (lastAbove < 0) continue;
    row = row.splice(startOfNextRow(row, lastAbove + 1));
    rows.push(row);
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
