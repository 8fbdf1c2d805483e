/*
 * Compares the model in each update with those that the person hasn't asked for, and takes it out
 * where it would replace the node's own, with a sentence about each model kept.
 */
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { hasModel } from '../../../shared/models/node-choice.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type {
  CanvasOperation,
  NodeUpdate,
} from '../../document/transactions/transaction-schema.ts';

/**
 * Removes models that the person hasn't asked for from an update, since another model may have another
 * price and another payer. `kept` says which nodes keep theirs.
 */
export function keepModels(
  operation: CanvasOperation,
  unaskedModels: readonly string[],
  findNode: (nodeId: string) => WorkflowNode | undefined,
): { operation: CanvasOperation; kept: readonly string[] } {
  if (operation.type !== 'updateNodes') return { operation, kept: [] };
  const kept: string[] = [];
  const updates = operation.updates.flatMap((update): NodeUpdate | [] => {
    // The rest without the models is needed only if one is dropped; the early returns pass on the
    // whole update.
    const { imageModel, videoModel, ...patch } = update.patch;
    const wanted = imageModel ?? videoModel;
    const node = findNode(update.target.nodeId ?? '');
    if (!node || !hasModel(node) || !wanted || !unaskedModels.includes(wanted)) return update;
    const own = getNodeModelId(node);
    if (own === wanted) return update;
    kept.push(
      `Node ${node.id} keeps its model ${own}, since the person has not asked for another one. If they want ${wanted}, ask them.`,
    );
    // A model together with a prompt leaves the prompt. A model alone leaves nothing, and the
    // empty list removes the update.
    return Object.keys(patch).length > 0 ? { ...update, patch } : [];
  });
  return { operation: { ...operation, updates }, kept };
}
