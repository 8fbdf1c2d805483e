import { canGenerateNode, isImportedNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { generateNodes } from '../../queue/index.ts';
import type { CanvasAction } from './action.ts';

/** Among several nodes, those that people brought themselves are only inputs of the others. */
const generatable = (nodeIds: readonly string[]) =>
  nodeIds.filter((id) => {
    const node = canvas.getNode(id);
    const isMeant = node && (nodeIds.length === 1 || !isImportedNode(node));
    return isMeant && canGenerateNode(node) && node.status !== 'loading';
  });

/** Generates all selected nodes again, each one after the nodes that feed it. */
export const generateSelection: CanvasAction = {
  id: 'generate',
  label: 'Generate',
  isAvailable: ({ nodeIds }) => generatable(nodeIds).length > 0,
  run({ nodeIds }) {
    const ids = generatable(nodeIds);
    // The menu closes first: starting a thousand nodes blocks the window for a moment.
    setTimeout(() => generateNodes(ids));
  },
};
