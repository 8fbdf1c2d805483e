import type { MouseEvent } from 'react';
import type { ScreenPoint } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { isTextEntryTarget } from '../../ui/key-target.ts';
import { openMenu } from '../activity/menu-store.ts';
import { showFocus } from '../focus/card-focus.ts';
import { doubleClickOrigin } from '../gestures/click-origin.ts';
import { screenPointOf } from '../surface/surface-element.ts';

/** The nodes that a right click on a node acts on: the selection, its group, or the node alone. */
function nodesMeantBy(id: string) {
  const { nodes, selectedNodeIds } = canvas.getState();
  // A right click on a selected node acts on the selection only: "Generate" for the rest of the group
  // would cost money unasked.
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

/** The `button` of a `contextmenu` event that comes from the menu key. */
const NO_BUTTON = -1;

/** Opens the right menu for a right click or the menu key anywhere on the canvas. */
export function handleContextMenu(event: MouseEvent) {
  const target = event.target as Element;
  // A text field that fills its card counts as the card until it has the focus. Other fields keep the
  // system's menu.
  const isCard = target !== document.activeElement && target.closest(CARD);
  if (isTextEntryTarget(target) && !isCard) return;
  event.preventDefault();
  const isByKey = event.button === NO_BUTTON;
  if (isByKey) showFocus();
  const id = target.closest<HTMLElement>('[data-node-id]')?.dataset.nodeId;
  if (id) openNodeMenu(id, screenPointOf(event));
  // The right button also pans, so on the empty canvas the menu opens on release.
  else if (target === event.currentTarget && event.button !== 2) {
    openCanvasMenu(isByKey ? undefined : screenPointOf(event));
  }
}

export function handleDoubleClick(event: MouseEvent) {
  if (event.target !== event.currentTarget || doubleClickOrigin() !== event.currentTarget) return;
  openMenu({ kind: 'add-nodes', point: screenPointOf(event) });
}
