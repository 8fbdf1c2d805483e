import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { clamp } from './clamp.ts';
import { getNodeHeight, getNodeWidth } from './node-size.ts';
import type { Box, CanvasPoint } from './points.ts';

const GAP = 24;
/** What stays free between a node and the edge of the window. */
const INSET = 12;

/** New nodes side by side about a point, none of them out of sight. */
export function placeInRow(nodes: readonly WorkflowNode[], { x, y }: CanvasPoint, visible: Box) {
  const widths = nodes.map((node) => getNodeWidth(node));
  const rowWidth = widths.reduce((sum, width) => sum + width + GAP, -GAP);
  let left = x - rowWidth / 2;
  return nodes.map((node, i) => {
    const [width, height] = [widths[i] as number, getNodeHeight(node)];
    const place = {
      x: keepInside(left, width, visible.left, visible.right),
      y: keepInside(y - height / 2, height, visible.top, visible.bottom),
    };
    left += width + GAP;
    return { ...node, ...place };
  });
}

const keepInside = (start: number, length: number, from: number, to: number) =>
  clamp(start, from + INSET, Math.max(from + INSET, to - INSET - length));
