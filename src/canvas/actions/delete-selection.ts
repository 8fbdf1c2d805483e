/*
 * Removes either the selected connection or the nodes of the context, and reports it by voice or
 * in a note. A selected connection takes precedence: while there is one, the nodes stay, even if
 * nodeIds isn't empty.
 */
import { canRunNode } from '../../../shared/workflow-node.ts';
import { disconnectNodes } from '../../document/changes/connecting.ts';
import { type Connection, canvas } from '../../document/store.ts';
import { isOrdered } from '../../queue/steps/cancel-jobs.ts';
import { showNote } from '../../ui/alerts.tsx';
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
    // This has to be asked before the edit, since the nodes can't be looked up on the canvas once
    // they are removed.
    const goOn = canvas.getNodes(nodeIds).some((node) => canRunNode(node) && isOrdered(node));
    canvas.edit({ kind: 'remove', ids: nodeIds });
    if (goOn) {
      showNote('Deleted. What is being made may still be charged, and will be in the history.');
    } else speak('Deleted');
  },
};

export function removeConnection(connection: Connection) {
  canvas.edit(disconnectNodes(connection, canvas.getState().nodes));
  // As long as a connection is selected, the next Delete would take this path again and leave the
  // selected nodes alone.
  canvas.selectConnection(undefined);
  speak('Disconnected');
}
