/*
 * Walks from each node up through its parents, depth first, and notes each connection that leads
 * back to a node on the current path. Those parents are then dropped from parentIds and
 * frameInputs. Without a loop, the same array comes back.
 */
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../node-index.ts';

/** Removes connections that make a loop, since nodes that feed themselves could never be generated. */
export function breakCircles(nodes: WorkflowNode[]): WorkflowNode[] {
  const index = indexNodes(nodes);
  const closing = new Map<string, string[]>();
  const finished = new Set<string>();
  const path = new Set<string>();
  for (const { id: start } of nodes) {
    const way = [start];
    for (let id = way.at(-1); id !== undefined; id = way.at(-1)) {
      // An id that is met again on the stack has had its parents visited, so it is closed.
      if (path.has(id) || finished.has(id)) {
        way.pop();
        path.delete(id);
        finished.add(id);
        continue;
      }
      path.add(id);
      for (const parentId of index.get(id)?.parentIds ?? []) {
        // If a is fed by b and b by a, the walk from a makes b lose a, while a keeps b.
        if (path.has(parentId)) closing.set(id, [...(closing.get(id) ?? []), parentId]);
        else if (!finished.has(parentId)) way.push(parentId);
      }
    }
  }
  if (closing.size === 0) return nodes;
  return nodes.map((node) => {
    const lost = closing.get(node.id);
    if (!lost) return node;
    return {
      ...node,
      parentIds: node.parentIds.filter((id) => !lost.includes(id)),
      frameInputs: node.frameInputs?.filter(({ nodeId }) => !lost.includes(nodeId)),
    };
  });
}
