import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { CARD_GAP } from './find-room.ts';
import { getNodeBox, NAME_HEIGHT } from './node-size.ts';
import { type Box, boxesMeet } from './points.ts';

/** No card becomes narrower than this by itself, so that its picture can still be seen. */
const LEAST_FITTED_WIDTH = 120;

/**
 * A result may be taller than its card was. Where it would cover a card below, it is shown smaller, but only as
 * long as that card is there. A width that somebody has chosen, or a place, always holds.
 */
export function fitCards(
  nodes: readonly WorkflowNode[],
  before: readonly WorkflowNode[],
): readonly WorkflowNode[] {
  const [index, known] = [indexNodes(nodes), indexNodes(before)];
  // Each frame of a drag asks, so most nodes are passed over by a glance.
  const changed = nodes.filter(
    (node, place) => node !== before[place] && node !== known.get(node.id),
  );
  const gone = before.filter((node, place) => node !== nodes[place] && !index.has(node.id));
  if (changed.length + gone.length === 0) return nodes;
  const earlier = [...changed.flatMap(({ id }) => known.get(id) ?? []), ...gone];
  /** Where something has changed. */
  const places = [
    ...changed.map((node) => getNodeBox(node, index)),
    ...earlier.map((node) => getNodeBox(node, known)),
  ];
  const concerned = [
    ...changed.filter((node) => node.fittedWidth === undefined && known.has(node.id)),
    ...nodes.filter((node) => node.fittedWidth !== undefined && canBeTouched(node, places, index)),
  ];
  const fitted = new Map<string, WorkflowNode>();
  for (const node of concerned) {
    const fittedWidth = fitCard(node, known.get(node.id), index);
    if (fittedWidth !== node.fittedWidth) fitted.set(node.id, { ...node, fittedWidth });
  }
  return fitted.size > 0 ? nodes.map((node) => fitted.get(node.id) ?? node) : nodes;
}

/** Whether one of these boxes lies where it would be in the way of the whole card. */
function canBeTouched(node: WorkflowNode, boxes: readonly Box[], index: NodeIndex) {
  const whole = getWholeBox(node, index);
  const reach = { ...whole, bottom: whole.bottom + NAME_HEIGHT };
  return boxes.some((box) => boxesMeet(box, reach));
}

function fitCard(node: WorkflowNode, last: WorkflowNode | undefined, index: NodeIndex) {
  if (node.type === 'Text' || (last && node.customWidth !== last.customWidth)) return undefined;
  const whole = getWholeBox(node, index);
  const wholeBefore = last && getWholeBox(last, index);
  const isTaller =
    wholeBefore?.left === whole.left &&
    wholeBefore.top === whole.top &&
    wholeBefore.bottom < whole.bottom;
  const fittedWidth = node.fittedWidth ?? last?.fittedWidth;
  if (!isTaller && fittedWidth === undefined) return undefined;
  // What the card has covered before was laid there by somebody.
  const start = isTaller && last ? getNodeBox(last, index).bottom : whole.top + 1;
  const tops = [...index.values()]
    .filter(({ y }) => y >= start && y - NAME_HEIGHT < whole.bottom)
    .filter((other) => other.id !== node.id && isInColumn(getNodeBox(other, index), whole))
    .map(({ y }) => y);
  if (tops.length === 0) return undefined;
  // Zoomed out, the name of the card below is taller.
  const share = (Math.min(...tops) - CARD_GAP - whole.top) / (whole.bottom - whole.top);
  const fitting = Math.floor((whole.right - whole.left) * share);
  const least = isTaller ? LEAST_FITTED_WIDTH : (fittedWidth ?? LEAST_FITTED_WIDTH);
  return Math.max(least, fitting);
}

/** The box of the card when nothing is in its way. */
const getWholeBox = (node: WorkflowNode, index: NodeIndex) =>
  getNodeBox(node.fittedWidth === undefined ? node : { ...node, fittedWidth: undefined }, index);

const isInColumn = (box: Box, { left, right }: Box) => box.left < right && box.right > left;
