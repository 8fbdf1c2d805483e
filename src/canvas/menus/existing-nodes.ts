/*
 * Builds the submenu that ties the context's nodes to others already on the canvas. Each other
 * node is tried in reading order: one with connections gives an entry that removes them, one that
 * a connection would change gives an entry that draws it, and the rest give none.
 */
import { Cable, Unplug } from 'lucide-react';
import { createNodeDisplayTitle } from '../../../shared/node-title.ts';
import { canvas } from '../../document/store.ts';
import { speak } from '../../ui/spoken-news.tsx';
import type { ActionContext } from '../actions/action.ts';
import { removeConnection } from '../actions/delete-selection.ts';
import { readingOrder } from '../focus/reading-order.ts';
import { connectionChanges, drawConnection, findConnections } from '../gestures/connect-nodes.ts';
import type { ActionEntry, Submenu } from './menu-entry.ts';

/** The submenu with the nodes of the canvas that can be connected, or disconnected. */
export function existingNodes({ nodeIds, side = 'right' }: ActionContext): readonly Submenu[] {
  const connector = { nodeIds, side };
  const others = readingOrder(canvas.getState().nodes).filter((id) => !nodeIds.includes(id));
  const entries = canvas.getNodes(others).flatMap((node): ActionEntry[] => {
    const { id } = node;
    const name = createNodeDisplayTitle(node);
    const connections = findConnections(connector, id);
    // Looked at first, so a connected node offers only disconnecting. One entry removes every
    // connection found, which can be several when the connector stands for several nodes.
    if (connections.length > 0) {
      const run = () => connections.forEach(removeConnection);
      return [{ action: { id, label: `Disconnect ${name}`, run }, icon: Unplug }];
    }
    if (connectionChanges(connector, id).length === 0) return [];
    const run = () => {
      drawConnection(connector, id);
      speak(`Connected with ${name}`);
    };
    return [{ action: { id, label: name, run }, icon: Cable }];
  });
  const submenu = { id: 'existing-node', label: 'Existing node', icon: Cable, width: 192, entries };
  // A list in both cases, so that `connectorMenu` can spread it.
  return entries.length > 0 ? [submenu] : [];
}
