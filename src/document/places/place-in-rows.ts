import { clamp } from '../../../shared/clamp.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { getNodeHeight, getNodeWidth } from './node-size.ts';
import type { Box, CanvasPoint } from './points.ts';
import type { Size } from './viewport.ts';

const GAP = 24;
/** The distance between two rows, with room for the titles of the lower one. */
const ROW_GAP = 50;
/** The view zooms out to half for what is added. Rows that are longer would end out of sight. */
const MOST_OUT = 2;

/**
 * Places new nodes in a row around a point, inside the visible area. If they don't fit into one row,
 * there are several, which may reach beyond that area.
 */
export function placeInRows(nodes: readonly WorkflowNode[], { x, y }: CanvasPoint, visible: Box) {
  const sizes = nodes.map((node) => ({ width: getNodeWidth(node), height: getNodeHeight(node) }));
  const columns = countColumns(sizes, {
    width: visible.right - visible.left,
    height: visible.bottom - visible.top,
  });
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
  const left = keepInside(x - width / 2, width, visible.left, visible.right);
  const top = keepInside(y - height / 2, height, visible.top, visible.bottom);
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

/** The number of columns: as many as fit, or more where the view then shows all rows at a larger zoom. */
function countColumns(sizes: readonly Size[], room: Size) {
  const widths = sizes.map(({ width }) => width);
  if (lengthOf(widths, GAP) <= room.width) return sizes.length;
  const column = Math.max(...widths) + GAP;
  const row = largest(sizes, 'height') + ROW_GAP;
  const zoomFor = (columns: number) =>
    Math.min(
      room.width / (columns * column),
      room.height / (Math.ceil(sizes.length / columns) * row),
    );
  let best = Math.max(1, Math.floor((room.width + GAP) / column));
  const most = Math.min(sizes.length, Math.floor((room.width * MOST_OUT) / column));
  for (let columns = best + 1; columns <= most; columns += 1)
    if (zoomFor(columns) > zoomFor(best)) best = columns;
  return best;
}

const largest = <Side extends string>(sizes: readonly Record<Side, number>[], side: Side) =>
  Math.max(...sizes.map((size) => size[side]));

const startOf = (lengths: readonly number[], index: number, gap: number) =>
  lengths.slice(0, index).reduce((sum, length) => sum + length + gap, 0);

const lengthOf = (lengths: readonly number[], gap: number) =>
  startOf(lengths, lengths.length, gap) - gap;

const keepInside = (start: number, length: number, from: number, to: number) =>
  clamp(start, from, Math.max(from, to - length));
