import { closeMenu } from '../menus/menu-store.ts';
import { disconnectNodes } from '../model/connecting.ts';
import { canvas } from '../store.ts';
import type { CanvasAction } from './action.ts';

/** Removes the nodes, or the selected connection when no node is meant. */
export const deleteSelection: CanvasAction = {
  id: 'delete',
  label: 'Delete',
  shortcuts: ['Delete', 'Backspace'],
  run({ nodeIds }) {
    const { selectedConnection, nodes } = canvas.getState();
    if (nodeIds.length > 0) {
      canvas.edit({ kind: 'remove', ids: nodeIds });
      closeMenu();
    } else if (selectedConnection) {
      canvas.edit(disconnectNodes(selectedConnection, nodes));
      canvas.selectConnection(undefined);
    }
  },
};
