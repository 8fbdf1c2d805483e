import { clamp } from '../../../shared/clamp.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { getNodeHeight, getNodeWidth } from './node-size.ts';
import type { Box, CanvasPoint } from './points.ts';

const GAP = 24;
/** The distance between two rows, with room for the titles of the lower one. */
const ROW_GAP = 50;
/** The least distance to the edges of the window. Above a node, its title needs more room. */
const INSET = 12;
const NAME_INSET = 32;

/**
 * Places new nodes in a row around a point, inside the visible area. If they don't fit into one row,
 * there are several, which may reach beyond that area.
 */
export function placeInRows(nodes: readonly WorkflowNode[], { x, y }: CanvasPoint, visible: Box) {
  const sizes = nodes.map((node) => ({ width: getNodeWidth(node), height: getNodeHeight(node) }));
  const columns = countColumns(
    sizes.map(({ width }) => width),
    visible.right - visible.left - 2 * INSET,
  );
  const widths = sizes.slice(0, columns).map((_, column) =>
    largest(
      sizes.filter((_, i) => i % columns === column),
      'width',
    ),
  );
  const heights = sizes
    .filter((_, i) => i % columns === 0)
    .map((_, row) => largest(sizes.slice(row * columns, (row + 1) * columns), 'height'));
  const [width, height] = [lengthOf(widths, GAP), lengthOf(heights, ROW_GAP)];
  const left = keepInside(x - width / 2, width, visible.left + INSET, visible.right - INSET);
  const top = keepInside(y - height / 2, height, visible.top + NAME_INSET, visible.bottom - INSET);
  return nodes.map((node, i) => {
    const [column, row] = [i % columns, Math.floor(i / columns)];
    const rowTop = top + startOf(heights, row, ROW_GAP);
    return {
      ...node,
      x: Math.round(left + startOf(widths, column, GAP)),
      y: Math.round(rowTop + (heights[row]! - sizes[i]!.height) / 2),
    };
  });
}

/** The number of columns: as many as fit, but at least as many as there are rows. */
function countColumns(widths: readonly number[], room: number) {
  if (lengthOf(widths, GAP) <= room) return widths.length;
  const fitting = Math.floor((room + GAP) / (Math.max(...widths) + GAP));
  return Math.max(fitting, Math.ceil(Math.sqrt(widths.length)));
}

const largest = <Side extends string>(sizes: readonly Record<Side, number>[], side: Side) =>
  Math.max(...sizes.map((size) => size[side]));

const startOf = (lengths: readonly number[], index: number, gap: number) =>
  lengths.slice(0, index).reduce((sum, length) => sum + length + gap, 0);

const lengthOf = (lengths: readonly number[], gap: number) =>
  startOf(lengths, lengths.length, gap) - gap;

const keepInside = (start: number, length: number, from: number, to: number) =>
  clamp(start, from, Math.max(from, to - length));
