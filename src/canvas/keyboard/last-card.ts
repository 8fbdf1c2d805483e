import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { visibleArea } from '../surface/surface-element.ts';
import { readingOrder } from './reading-order.ts';

/** The node whose card had the focus last, as it was then. */
let last: WorkflowNode | undefined;
/** The keys went on beyond the first or the last card: next time they begin at one end. */
let hasPassed = false;

export const lastCardId = () => last?.id;

export function noteCard(id: string | undefined) {
  last = id ? canvas.getNode(id) : undefined;
  hasPassed = false;
}

export const passCards = () => {
  hasPassed = true;
};

/** Whoever went through all cards and around the window begins anew. */
export function startAnewAt(end: 'first' | 'last') {
  if (hasPassed) noteCard(readingOrder(canvas.getState().nodes).at(end === 'first' ? 0 : -1));
}

/** The one at which the keys were, else the nearest to that place, or to the upper left of the view. */
export function nodeToReturnTo() {
  const { nodes, viewport } = canvas.getState();
  if (last && canvas.getNode(last.id)) return last.id;
  const area = visibleArea();
  const { x, y } = last ?? toCanvas({ x: area.left, y: area.top }, viewport);
  const distance = (node: WorkflowNode) => Math.hypot(node.x - x, node.y - y);
  const [first, ...rest] = nodes;
  return first && rest.reduce((a, b) => (distance(b) < distance(a) ? b : a), first).id;
}
