import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { CanvasChange } from '../../document/document.ts';
import { centreNodesOn } from '../../document/files/pasted-nodes.ts';
import {
  placeAtPoint,
  placeInSight,
  placeNearby,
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

/** The new node where somebody has pointed, or else in the nearest room to where it stands. */
export function placeNewNode(node: WorkflowNode, point?: ScreenPoint): WorkflowNode {
  const { nodes, viewport } = canvas.getState();
  const [placed = node] = point
    ? placeAtPoint([node], nodes, toCanvas(point, viewport))
    : placeNearby([node], nodes);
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

/** The nodes in free room near the middle of the view, where nobody has chosen a place for them. */
export function inFreeSight(nodes: readonly WorkflowNode[], seen = whatIsSeen()) {
  const hasPanel = nodes.length === 1 && nodes.every(hasPromptPanel);
  return placeInSight(centreNodesOn(nodes, seen.middle), othersThan(nodes), {
    visible: seen.visible,
    panelHeight: hasPanel ? seen.panelHeight : 0,
  });
}

/** The nodes on the canvas, without those that are being placed. */
export function othersThan(placed: readonly WorkflowNode[]) {
  const ids = new Set(placed.map(({ id }) => id));
  return canvas.getState().nodes.filter(({ id }) => !ids.has(id));
}
