import { canGenerateNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { generateNodes } from '../../queue/index.ts';
import type { CanvasAction } from './action.ts';

const generatable = (nodeIds: readonly string[]) =>
  nodeIds.filter((id) => {
    const node = canvas.getNode(id);
    return node && canGenerateNode(node) && node.status !== 'loading';
  });

/** Makes every selected picture anew, each after those that it needs. */
export const generateSelection: CanvasAction = {
  id: 'generate',
  label: 'Generate',
  isAvailable: ({ nodeIds }) => generatable(nodeIds).length > 0,
  run({ nodeIds }) {
    const ids = generatable(nodeIds);
    // The menu goes first: for a thousand nodes the window needs its time.
    setTimeout(() => generateNodes(ids));
  },
};
