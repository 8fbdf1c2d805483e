import { canGenerateNode, isImportedNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { describeCost } from '../../queue/describe-cost.ts';
import { generateNodes, generationQueue } from '../../queue/index.ts';
import type { ActionContext, CanvasAction } from './action.ts';

/** Among several nodes, those that people brought themselves are only inputs of the others. */
const generatable = (nodeIds: readonly string[]) =>
  nodeIds.filter((id) => {
    const node = canvas.getNode(id);
    const isMeant = node && (nodeIds.length === 1 || !isImportedNode(node));
    return isMeant && canGenerateNode(node) && node.status !== 'loading';
  });

/** The nodes that would be generated, with the failed inputs that they need. */
const findOrders = (nodeIds: readonly string[]) =>
  generationQueue.findMeant(generatable(nodeIds)).flatMap((id) => canvas.getNode(id) ?? []);

/** How many nodes would be generated, and how many of them have a result already: "3 (2 again)". */
export function countGenerations({ nodeIds }: ActionContext) {
  const nodes = findOrders(nodeIds);
  const again = nodes.filter(({ resultUrl }) => resultUrl).length;
  if (nodes.length === 0) return undefined;
  return again > 0 ? `${nodes.length} (${again} again)` : `${nodes.length}`;
}

export const describeTheirCost = ({ nodeIds }: ActionContext) => describeCost(findOrders(nodeIds));

/** Whether the node has got its result since, so that nobody meant to generate it again. */
function hasNewResult(id: string, since = Number.POSITIVE_INFINITY) {
  const { status, generationSettledAt = 0 } = canvas.getNode(id) ?? {};
  return status === 'success' && generationSettledAt > since;
}

/** Generates all selected nodes again, each one after the nodes that feed it. */
export const generateSelection: CanvasAction = {
  id: 'generate',
  label: 'Generate',
  isAvailable: ({ nodeIds }) => generatable(nodeIds).length > 0,
  run({ nodeIds, shownAt }) {
    const ids = generatable(nodeIds).filter((id) => !hasNewResult(id, shownAt));
    // The menu closes first: starting a thousand nodes blocks the window for a moment.
    setTimeout(() => generateNodes(ids));
  },
};
