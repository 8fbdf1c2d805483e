import type { MouseEvent } from 'react';
import type { ScreenPoint } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { isTextEntryTarget } from '../../ui/key-target.ts';
import { clickOrigin } from '../gestures/click-origin.ts';
import { showFocus } from '../keyboard/card-focus.ts';
import { screenPointOf } from '../surface/surface-element.ts';
import { openMenu } from './menu-store.ts';

/** Which nodes a right click on one of them is for. */
function nodesMeantBy(id: string) {
  const { nodes, selectedNodeIds } = canvas.getState();
  // Chosen one by one, they are what the person pays for; the rest of their group is not.
  if (selectedNodeIds.includes(id)) return selectedNodeIds;
  const groupId = canvas.getNode(id)?.groupId;
  const members = groupId
    ? nodes.filter((node) => node.groupId === groupId).map((node) => node.id)
    : [];
  return members.length > 1 ? members : [id];
}

function openNodeMenu(id: string, point: ScreenPoint) {
  const nodeIds = nodesMeantBy(id);
  if (nodeIds !== canvas.getState().selectedNodeIds) canvas.select(nodeIds);
  canvas.selectConnection(undefined);
  openMenu({ kind: nodeIds.length > 1 ? 'selection-options' : 'node-options', nodeIds, point });
}

export const openCanvasMenu = (point?: ScreenPoint) => openMenu({ kind: 'global', point });

const CARD = '[data-testid="canvas-node-card"]';

/** What the menu key tells as the pressed button. */
const NO_BUTTON = -1;

/** The one menu that a right click anywhere on the canvas opens, and the menu key as well. */
export function handleContextMenu(event: MouseEvent) {
  const target = event.target as Element;
  // A text on a card is the card until somebody writes there; a field has the system's own menu.
  const isCard = target !== document.activeElement && target.closest(CARD);
  if (isTextEntryTarget(target) && !isCard) return;
  event.preventDefault();
  const isByKey = event.button === NO_BUTTON;
  if (isByKey) showFocus();
  const id = target.closest<HTMLElement>('[data-node-id]')?.dataset.nodeId;
  if (id) openNodeMenu(id, screenPointOf(event));
  // The right button also pans: there the release decides.
  else if (target === event.currentTarget && event.button !== 2) {
    openCanvasMenu(isByKey ? undefined : screenPointOf(event));
  }
}

export function handleDoubleClick(event: MouseEvent) {
  if (event.target !== event.currentTarget || clickOrigin() !== event.currentTarget) return;
  openMenu({ kind: 'add-nodes', point: screenPointOf(event) });
}
