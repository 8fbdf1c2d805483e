/*
 * Builds the SVG curve of a connection, from the middle of the parent's right side to the child's
 * `x` at half its height.
 */
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { getNodeBox, getNodeHeight } from '../../document/places/node-size.ts';
import type { Box, CanvasPoint } from '../../document/places/points.ts';

/** The SVG path of a curve that is horizontal at both ends. */
export function buildEdgePath(
  from: CanvasPoint,
  to: CanvasPoint,
  side: 'left' | 'right' = 'right',
) {
  // Taken from the absolute distance, so a `right` curve leaves rightwards even when its target
  // lies to the left; `left` mirrors both handles. From x 0 to 100, both handles lie at 50.
  const bend = (Math.abs(to.x - from.x) / 2) * (side === 'right' ? 1 : -1);
  return `M ${from.x} ${from.y} C ${from.x + bend} ${from.y}, ${to.x - bend} ${to.y}, ${to.x} ${to.y}`;
}

export const sideMiddle = (box: Box, side: 'left' | 'right'): CanvasPoint => ({
  x: side === 'right' ? box.right : box.left,
  y: (box.top + box.bottom) / 2,
});

export const connectionPath = (parent: WorkflowNode, child: WorkflowNode, nodes: NodeIndex) =>
  buildEdgePath(sideMiddle(getNodeBox(parent, nodes), 'right'), {
    x: child.x,
    y: child.y + getNodeHeight(child, parent) / 2,
  });
