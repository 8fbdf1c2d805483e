import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { getNodeHeight, getNodeWidth } from '../../document/places/node-size.ts';
import type { CanvasPoint } from '../../document/places/points.ts';
import type { Arrangement } from './bring-media.ts';

const CELL = { width: 380, height: 340 };
/** Beside a card, and below it with the next one's name. */
const GAP = { width: 15, height: 50 };

/** Rows as long as there are rows, from the point on. Wide and tall cards make room for themselves. */
export const inGrid =
  ({ x, y }: CanvasPoint): Arrangement =>
  (nodes) => {
    const columns = Math.max(1, Math.ceil(Math.sqrt(nodes.length)));
    const column = cellFor(
      nodes.map((node) => getNodeWidth(node)),
      'width',
    );
    let top = y;
    return nodes.map((node, index) => {
      const isNewRow = index > 0 && index % columns === 0;
      if (isNewRow) top += heightOf(nodes.slice(index - columns, index));
      return { ...node, x: x + (index % columns) * column, y: top };
    });
  };

const heightOf = (row: readonly WorkflowNode[]) =>
  cellFor(
    row.map((node) => getNodeHeight(node)),
    'height',
  );

const cellFor = (sizes: readonly number[], side: keyof typeof CELL) =>
  Math.max(CELL[side], Math.max(...sizes) + GAP[side]);
