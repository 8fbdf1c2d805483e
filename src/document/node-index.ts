import type { WorkflowNode } from '../../shared/workflow-node.ts';

export type NodeIndex = ReadonlyMap<string, WorkflowNode>;

const indexes = new WeakMap<readonly WorkflowNode[], NodeIndex>();

/** The nodes by id. The index is created once for each list. */
export function indexNodes(nodes: readonly WorkflowNode[]): NodeIndex {
  const known = indexes.get(nodes);
  if (known) return known;
  // Each frame of a drag needs a new index, so it is built without a list of pairs.
  const index = new Map<string, WorkflowNode>();
  for (const node of nodes) index.set(node.id, node);
  indexes.set(nodes, index);
  return index;
}

/** The nodes, with the known objects in place of equal ones. Whoever compares them sees no change then. */
export function reuseNodes(known: readonly WorkflowNode[], nodes: readonly WorkflowNode[]) {
  const index = indexNodes(known);
  return nodes.map((node) => {
    const same = index.get(node.id);
    return same && JSON.stringify(same) === JSON.stringify(node) ? same : node;
  });
}
