import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { visibleArea } from '../surface/surface-element.ts';
import { readingOrder } from './reading-order.ts';

/** The node whose card had the focus last, with its place at that time. */
let last: WorkflowNode | undefined;
/**
 * Tab has left the canvas after the last card or before the first one: next time it starts at an end.
 */
let hasPassed = false;

export const lastCardId = () => last?.id;

export function rememberCard(id: string | undefined) {
  last = id ? canvas.getNode(id) : undefined;
  hasPassed = false;
}

export const noteTabbedOut = () => {
  hasPassed = true;
};

/** When Tab comes back around the window, it starts again at the first or the last card. */
export function restartTabOrderAt(end: 'first' | 'last') {
  if (hasPassed) rememberCard(readingOrder(canvas.getState().nodes).at(end === 'first' ? 0 : -1));
}

/**
 * The node that had the focus last; if it was deleted, the nearest one to its place. At first, the
 * nearest one to the upper left corner of the view.
 */
export function nodeToReturnTo() {
  const { nodes, viewport } = canvas.getState();
  if (last && canvas.getNode(last.id)) return last.id;
  const area = visibleArea();
  const { x, y } = last ?? toCanvas({ x: area.left, y: area.top }, viewport);
  const distance = (node: WorkflowNode) => Math.hypot(node.x - x, node.y - y);
  const [first, ...rest] = nodes;
  return first && rest.reduce((a, b) => (distance(b) < distance(a) ? b : a), first).id;
}
