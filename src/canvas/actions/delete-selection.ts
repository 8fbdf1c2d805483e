import { disconnectNodes } from '../../document/changes/connecting.ts';
import { type Connection, canvas } from '../../document/store.ts';
import { announceDeletedOrders } from '../../queue/index.ts';
import { speak } from '../../ui/spoken-news.tsx';
import type { CanvasAction } from './action.ts';

/** Deletes the selected nodes, or the selected connection. Selecting a node deselects the connection. */
export const deleteSelection: CanvasAction = {
  id: 'delete',
  label: 'Delete',
  shortcuts: ['Delete', 'Backspace'],
  isAvailable: ({ nodeIds }) =>
    nodeIds.length > 0 || canvas.getState().selectedConnection !== undefined,
  run({ nodeIds }) {
    const { selectedConnection } = canvas.getState();
    if (selectedConnection) return removeConnection(selectedConnection);
    announceDeletedOrders(nodeIds);
    canvas.edit({ kind: 'remove', ids: nodeIds });
    speak('Deleted');
  },
};

export function removeConnection(connection: Connection) {
  canvas.edit(disconnectNodes(connection, canvas.getState().nodes));
  canvas.selectConnection(undefined);
  speak('Disconnected');
}
