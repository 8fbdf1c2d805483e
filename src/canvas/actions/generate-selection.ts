import { canGenerateNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { generateNodes } from '../../queue/index.ts';
import type { CanvasAction } from './action.ts';

const generatable = (nodeIds: readonly string[]) =>
  nodeIds.filter((id) => {
    const node = canvas.getNode(id);
    return node && canGenerateNode(node) && node.status !== 'loading';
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
