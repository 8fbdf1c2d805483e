import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { Canvas } from '../../document/store.ts';
import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';

/**
 * The nodes in a question to the person, with the time of their latest generation. They are compared
 * with the canvas when the person answers, because it can have changed.
 */
export type AskedNodes = Readonly<Record<string, number>>;

const madeAt = ({ generationSettledAt = 0 }: WorkflowNode) => generationSettledAt;

export const noteAskedNodes = (nodes: readonly WorkflowNode[]): AskedNodes =>
  Object.fromEntries(nodes.map((node) => [node.id, madeAt(node)]));

/** The nodes that an operation deletes or generates. */
export const findTargets = (operation: CanvasOperation, { getNode }: Pick<Canvas, 'getNode'>) =>
  'targets' in operation
    ? operation.targets.flatMap(({ nodeId = '' }) => getNode(nodeId) ?? [])
    : [];

/** Whether all that was asked about is done already. */
export const isSettled = (operation: CanvasOperation) =>
  'targets' in operation && operation.targets.length === 0;

/** Leaves only the nodes of the question, without those that were deleted or generated since. */
export function withoutOutdatedTargets(
  operation: CanvasOperation,
  asked: AskedNodes,
  getNode: (id: string) => WorkflowNode | undefined,
): CanvasOperation {
  if (operation.type !== 'deleteNodes' && operation.type !== 'queueNodes') return operation;
  const isLeft = ({ nodeId = '' }: { nodeId?: string }) => {
    const then = asked[nodeId];
    const node = getNode(nodeId);
    if (then === undefined) return false;
    if (!node || operation.type === 'deleteNodes') return node !== undefined;
    return madeAt(node) === then ? node.status !== 'loading' : !isMade(node);
  };
  return { ...operation, targets: operation.targets.filter(isLeft) };
}

/** Whether the node was generated. After a failed attempt, the question is still valid. */
const isMade = (node: WorkflowNode) => node.status === 'success' || isNodeAtWork(node);
