/*
 * Computes a small drawing of a recipe: a box for each node and a curve for each connection,
 * within a fixed area. Depths from depthsOf choose the column, so inputs lie left of what they
 * feed, and each column is centred vertically. Boxes keep the order of the nodes, which lets the
 * edges find them by index.
 */
import type { NodeLibraryEntry } from './entries.ts';
import { depthsOf } from './recipe-nodes.ts';

export const PREVIEW_WIDTH = 284;
export const PREVIEW_HEIGHT = 204;
const MARGIN = 12;
/**
 * From this many nodes in one column, boxes get lower and gaps smaller so that they fit the
 * height.
 */
const CROWDED = 3;

interface PreviewBox {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The places of the recipe's nodes in its preview, and the lines between them. */
export function layOutPreview({ nodes }: Pick<NodeLibraryEntry, 'nodes'>) {
  const depths = depthsOf({ nodes });
  const deepest = Math.max(...depths);
  const parents = new Set(nodes.flatMap(({ parentIndexes = [] }) => parentIndexes));
  const sizes = nodes.map((_, index) => {
    // A node that feeds nothing counts as a result too, even in an early column, and is drawn
    // larger.
    const isResult = depths[index] === deepest || !parents.has(index);
    if (isResult) return { width: 112, height: 72 };
    const isCrowded = depths.filter((depth) => depth === depths[index]).length >= CROWDED;
    return { width: 92, height: isCrowded ? 46 : 56 };
  });

  const boxes: PreviewBox[] = sizes.map(({ width, height }, index) => {
    const depth = depths[index] as number;
    const column = sizes.flatMap((size, i) => (depths[i] === depth ? { ...size, i } : []));
    const gap = column.length >= CROWDED ? 9 : 14;
    // Starts at -gap because there is one gap fewer than boxes. Two inputs of 56 give 56 + 14 + 56
    // = 126, so the first lies at (204 - 126) / 2 = 39 and the second at 39 + 56 + 14 = 109.
    const stack = column.reduce((sum, size) => sum + size.height + gap, -gap);
    const above = column.filter(({ i }) => i < index);
    return {
      x:
        deepest === 0
          ? (PREVIEW_WIDTH - width) / 2
          : MARGIN + depth * ((PREVIEW_WIDTH - 2 * MARGIN - width) / deepest),
      y: above.reduce((y, size) => y + size.height + gap, (PREVIEW_HEIGHT - stack) / 2),
      width,
      height,
    };
  });

  const edges = nodes.flatMap(({ parentIndexes = [] }, child) =>
    parentIndexes.flatMap((parent) => {
      const [from, to] = [boxes[parent], boxes[child]];
      // A parent index without a box yields no line instead of an error.
      return from && to ? { id: `${parent}-${child}`, ...connect(from, to) } : [];
    }),
  );
  return { boxes, edges };
}

function connect(from: PreviewBox, to: PreviewBox) {
  const start = { x: from.x + from.width, y: from.y + from.height / 2 };
  const end = { x: to.x, y: to.y + to.height / 2 };
  // Moves the control points sideways only, so the curve leaves and enters level. The minimum of
  // 24 keeps it bent when boxes are close.
  const reach = Math.max(24, 0.45 * (end.x - start.x));
  const path = `M${start.x} ${start.y}C${start.x + reach} ${start.y} ${end.x - reach} ${end.y} ${end.x} ${end.y}`;
  return { start, end, path };
}
