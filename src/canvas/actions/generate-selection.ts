import { canGenerateNode, isImportedNode } from '../../../shared/workflow-node.ts';
import { describeChangedInputs } from '../../document/changes/changed-inputs.ts';
import { canvas } from '../../document/store.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { countResults, describeCost } from '../../queue/describe-cost.ts';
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
  canvas.getNodes(generationQueue.findMeant(generatable(nodeIds)));

/**
 * How many nodes would be generated, how many results that makes if some make several, how many of the nodes
 * have a result already, and how many of those would be made from other inputs now: "3 (6 results, 2 again,
 * 1 with changed inputs)".
 */
export function countGenerations({ nodeIds }: ActionContext) {
  const nodes = findOrders(nodeIds);
  if (nodes.length === 0) return undefined;
  const again = nodes.filter(({ resultUrl }) => resultUrl);
  const [index, activeIds] = [canvas.getNodeIndex(), getActiveModelIds()];
  const changed = again.filter((node) => describeChangedInputs(node, index, activeIds));
  const results = countResults(nodes, index);
  const notes = [
    ...(results > nodes.length ? [`${results} results`] : []),
    ...(again.length > 0 ? [`${again.length} again`] : []),
    ...(changed.length > 0 ? [`${changed.length} with changed inputs`] : []),
  ];
  return notes.length > 0 ? `${nodes.length} (${notes.join(', ')})` : `${nodes.length}`;
}

export const describeTheirCost = ({ nodeIds }: ActionContext) =>
  describeCost(findOrders(nodeIds), canvas.getNodeIndex());

/** Whether the node has got its result since, so that nobody meant to generate it again. */
function hasNewResult(id: string, since = Number.POSITIVE_INFINITY) {
  const { status, generationSettledAt = 0 } = canvas.getNode(id) ?? {};
  // After the clock was set back, earlier results lie in the future.
  const isNew = generationSettledAt > since && generationSettledAt <= Date.now();
  return status === 'success' && isNew;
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
