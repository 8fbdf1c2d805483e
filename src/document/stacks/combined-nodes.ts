import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';

/** The ids of all nodes that were combined into this one, including those of stacks inside it. */
export const idsWithin = ({ imageArrayConnections = [] }: WorkflowNode): string[] =>
  imageArrayConnections.flatMap(({ nodeId, original }) => [
    nodeId,
    ...(original ? idsWithin(original) : []),
  ]);

const stacks = new WeakMap<readonly WorkflowNode[], NodeIndex>();

/** The node with this id, or the stack that it was combined into. */
export function findNodeOrStack(id: string, nodes: readonly WorkflowNode[]) {
  const node = indexNodes(nodes).get(id);
  if (node) return node;
  let index = stacks.get(nodes);
  if (!index) {
    index = new Map(nodes.flatMap((stack) => idsWithin(stack).map((member) => [member, stack])));
    stacks.set(nodes, index);
  }
  return index.get(id);
}
