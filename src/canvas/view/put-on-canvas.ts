import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { CanvasChange } from '../../document/document.ts';
import {
  findNewestInSight,
  placeAfter,
  placeAtPoint,
  placeInputs,
  placeInSight,
  placeMadeFrom,
  type Sight,
} from '../../document/places/place-nodes.ts';
import { type ScreenPoint, toCanvas, toCanvasBox } from '../../document/places/points.ts';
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

/** Places nodes where nobody has chosen a place for them: after the newest card in sight. */
export function goOnInSight() {
  const sight = whatIsSeen();
  const last = findNewestInSight(canvas.getState().nodes, sight);
  return (nodes: readonly WorkflowNode[]) => {
    const others = othersThan(nodes);
    const hasPanel = nodes.length === 1 && nodes.every(hasPromptPanel);
    return last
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
