import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { getNodeHeight, getNodeWidth } from '../../document/places/node-size.ts';
import type { CanvasPoint } from '../../document/places/points.ts';

const CELL = { width: 380, height: 340 };
/** The space beside a card, and below it, where the next card's title stands. */
const GAP = { width: 15, height: 50 };

/** Arranges nodes in a square grid from this point on. Wide and tall cards widen their column or row. */
export const arrangeInGrid = (nodes: readonly WorkflowNode[], { x, y }: CanvasPoint) => {
  const columns = Math.max(1, Math.ceil(Math.sqrt(nodes.length)));
  const column = cellFor(
    nodes.map((node) => getNodeWidth(node)),
    'width',
  );
  let top = y;
  return nodes.map((node, index) => {
    const isNewRow = index > 0 && index % columns === 0;
    if (isNewRow) top += heightOf(nodes.slice(index - columns, index));
    return { ...node, x: Math.round(x + (index % columns) * column), y: Math.round(top) };
  });
};

const heightOf = (row: readonly WorkflowNode[]) =>
  cellFor(
    row.map((node) => getNodeHeight(node)),
    'height',
  );

const cellFor = (sizes: readonly number[], side: keyof typeof CELL) =>
  Math.max(CELL[side], Math.max(...sizes) + GAP[side]);
