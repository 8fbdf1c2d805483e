import type { NodeRef } from '../../../shared/agent/node-schema.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type {
  CanvasOperation,
  NodeUpdate,
} from '../../document/transactions/transaction-schema.ts';

/**
 * New words for a finished clip go into a copy of it. From then on, whatever matters for the next
 * generation is meant for the copy, even if the agent still names the clip by its old id.
 */
export function meanCopies(
  operation: CanvasOperation,
  findCopy: (nodeId: string) => WorkflowNode | undefined,
): CanvasOperation {
  const copyOf = ({ nodeId = '' }: NodeRef) => findCopy(nodeId);
  const mean = (ref: NodeRef): NodeRef => ({ ...ref, nodeId: copyOf(ref)?.id ?? ref.nodeId });
  const meanEnd = <Ends extends { target: NodeRef }>(ends: Ends) => ({
    ...ends,
    target: mean(ends.target),
  });
  switch (operation.type) {
    case 'queueNodes':
      return { ...operation, targets: operation.targets.map(mean) };
    case 'connectNodes':
      return { ...operation, connections: operation.connections.map(meanEnd) };
    case 'disconnectNodes':
      return { ...operation, connections: operation.connections.map(meanEnd) };
    case 'updateNodes': {
      const updates = operation.updates.map((update) =>
        isForCopy(update, copyOf(update.target)) ? meanEnd(update) : update,
      );
      return { ...operation, updates };
    }
    default:
      return operation;
  }
}

/** Another title is meant for the clip itself, and further new words for another copy. */
function isForCopy({ patch, resultHandling = 'auto' }: NodeUpdate, copy: WorkflowNode | undefined) {
  const { title: _, prompt = copy?.prompt, ...settings } = patch;
  const hasMore = patch.prompt !== undefined || Object.keys(settings).length > 0;
  return copy !== undefined && resultHandling === 'auto' && prompt === copy.prompt && hasMore;
}
