import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { getNodeBox } from './node-size.ts';

export const LEAST_WIDTH = 200;
export const MOST_WIDTH = 1000;

interface ResizedNode {
  id: string;
  x: number;
  y: number;
  customWidth: number;
}

const twoDecimals = (value: number) => Math.round(value * 100) / 100;

/** Scales nodes together. The drag is measured along the diagonal of their common box. */
export function resizeNodesByDrag(
  nodes: readonly WorkflowNode[],
  dx: number,
  dy: number,
  index: NodeIndex,
): ResizedNode[] {
  if (nodes.length < 2) return [];
  const boxes = nodes.map((node) => getNodeBox(node, index));
  const widths = boxes.map(({ left, right }) => right - left);
  const minX = Math.min(...boxes.map(({ left }) => left));
  const minY = Math.min(...boxes.map(({ top }) => top));
  const width = Math.max(1, Math.max(...boxes.map(({ right }) => right)) - minX);
  const height = Math.max(1, Math.max(...boxes.map(({ bottom }) => bottom)) - minY);
  const wanted = 1 + (dx * width + dy * height) / (width ** 2 + height ** 2);
  // If the limits contradict each other, the smallest width counts, so that all nodes stay readable.
  const scale = Math.max(
    LEAST_WIDTH / Math.min(...widths),
    Math.min(MOST_WIDTH / Math.max(...widths), wanted),
  );
  return nodes.map(({ id, x, y }, i) => ({
    id,
    x: twoDecimals(minX + (x - minX) * scale),
    y: twoDecimals(minY + (y - minY) * scale),
    customWidth: twoDecimals((widths[i] as number) * scale),
  }));
}
