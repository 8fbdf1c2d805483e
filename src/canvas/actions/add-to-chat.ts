import {
  getNodeAttachmentItems,
  type OutputMode,
} from '../../document/results/node-attachments.ts';
import { canvas } from '../../document/store.ts';
import { addToChat } from '../../ui/open-view.ts';
import type { CanvasAction } from './action.ts';

const addOutputs = (id: string, label: string, mode: OutputMode): CanvasAction => ({
  id,
  label,
  run({ nodeIds }) {
    const meant = canvas.getState().nodes.filter((node) => nodeIds.includes(node.id));
    addToChat(meant.flatMap((node) => getNodeAttachmentItems(node, mode)));
  },
});

/** Attaches the result that each node shows to the next message to the assistant. */
export const addShownToChat = addOutputs('add-to-chat', 'Add to Chat', 'face');

/** Attaches every picture of a node to the next message to the assistant. */
export const addAllToChat = addOutputs('add-all-to-chat', 'All items', 'all');
