import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { CanvasChange } from '../../document/document.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import {
  placeAfter,
  placeAtPoint,
  placeInputs,
  placeInSight,
  placeMadeFrom,
  type Sight,
} from '../../document/places/place-nodes.ts';
import {
  boxHolds,
  type CanvasPoint,
  type ScreenPoint,
  toCanvas,
  toCanvasBox,
} from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { middleOfView, visibleArea } from '../surface/surface-element.ts';
import { flightTarget } from './fly-to.ts';
import { revealNewNodes } from './focus.ts';
import { hasPromptPanel, PANEL_HEIGHT } from './prompt-panel.ts';

/** Adds nodes where they are, selects them, and brings them into view. */
export function putOnCanvas(change: Extract<CanvasChange, { kind: 'add' | 'add-copies' }>) {
  canvas.edit(change);
  canvas.select(change.nodes.map(({ id }) => id));
  revealNewNodes(change.nodes);
}

/**
 * A new node that stands beside a card: where somebody has pointed, or else after what stands there already. It is made
 * from the card, or is an input of it on its left.
 */
export function placeNewNode(
  node: WorkflowNode,
  card: WorkflowNode,
  { point, side = 'right' }: { point?: ScreenPoint | undefined; side?: 'left' | 'right' } = {},
): WorkflowNode {
  const { nodes, viewport } = canvas.getState();
  const placeBeside = () =>
    side === 'right'
      ? placeMadeFrom(card, [node], nodes, whatIsSeen().visible)
      : placeInputs(card, [node], nodes);
  const [placed = node] = point
    ? placeAtPoint([node], nodes, toCanvas(point, viewport))
    : placeBeside();
  return placed;
}

/** The distance to the edges of the visible area. Above a card, its name needs more. */
const EDGE = 12;
const NAME_EDGE = 36;

export function whatIsSeen(): Sight {
  const viewport = flightTarget();
  const { left, top, right, bottom } = visibleArea();
  const seen = {
    left: left + EDGE,
    top: top + NAME_EDGE,
    right: right - EDGE,
    bottom: bottom - EDGE,
  };
  return {
    visible: toCanvasBox(seen, viewport),
    middle: toCanvas(middleOfView(), viewport),
    panelHeight: PANEL_HEIGHT / viewport.zoom,
  };
}

function middleOf(node: WorkflowNode): CanvasPoint {
  const { left, top, right, bottom } = getNodeBox(node, canvas.getNodeIndex());
  return { x: (left + right) / 2, y: (top + bottom) / 2 };
}

/** The cards that were placed without anybody choosing their place, in that order. Some may be gone by now. */
const placedIds = new Set<string>();

/** Places nodes where nobody has chosen a place for them: after the last one of that kind while it is in sight. */
export function goOnInSight() {
  const sight = whatIsSeen();
  const last = canvas.getNodes([...placedIds]).at(-1);
  const isSeries = last && boxHolds(sight.visible, middleOf(last));
  return (nodes: readonly WorkflowNode[]) => {
    for (const { id } of nodes) placedIds.add(id);
    const others = othersThan(nodes);
    const hasPanel = nodes.length === 1 && nodes.every(hasPromptPanel);
    return isSeries
      ? placeAfter(nodes, others, last, sight)
      : placeInSight(nodes, others, { ...sight, panelHeight: hasPanel ? sight.panelHeight : 0 });
  };
}

export const inFreeSight = (nodes: readonly WorkflowNode[]) => goOnInSight()(nodes);

/** The nodes on the canvas, without those that are being placed. */
export function othersThan(placed: readonly WorkflowNode[]) {
  const ids = new Set(placed.map(({ id }) => id));
  return canvas.getState().nodes.filter(({ id }) => !ids.has(id));
}
