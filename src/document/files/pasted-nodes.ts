import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { COPY_OFFSET, keepResults } from '../changes/duplicate.ts';
import { createNodeId } from '../node-id.ts';
import { indexNodes } from '../node-index.ts';
import { getNodesBounds } from '../places/node-size.ts';
import type { CanvasPoint } from '../places/points.ts';

/**
 * Copies for another place or another canvas: with identities of their own, connected with one
 * another as their originals were, and with nothing else.
 */
export function remapPastedNodes(nodes: readonly WorkflowNode[]): WorkflowNode[] {
  const newIds = new Map(nodes.map(({ id }) => [id, createNodeId()]));
  return nodes.map((original) => {
    const { calloutCode, groupId, ...node } = structuredClone(keepResults(original));
    return {
      ...relink(node, (id) => newIds.get(id)),
      id: newIds.get(node.id) as string,
      ...(node.type === 'Text' && { textMode: 'editing' }),
    };
  });
}

/** The node with other names for the nodes that it is linked to. Links without a name are dropped. */
export function relink(node: WorkflowNode, nameOf: (id: string) => string | undefined) {
  const newIdOf = (id?: string) => (id === undefined ? undefined : nameOf(id));
  const links = {
    frameInputs: node.frameInputs?.flatMap(({ nodeId, order }) => {
      const id = newIdOf(nodeId);
      return id ? { nodeId: id, order } : [];
    }),
    selectedVideoFrameSourceNodeId: newIdOf(node.selectedVideoFrameSourceNodeId),
    linkedVideoNodeId: newIdOf(node.linkedVideoNodeId),
    referenceSourceNodeId: newIdOf(node.referenceSourceNodeId),
    generationInputs: node.generationInputs?.map((input) => ({
      ...input,
      parentNodeId: newIdOf(input.parentNodeId) ?? input.parentNodeId,
    })),
  };
  const present = Object.entries(links).filter(([field]) => field in node);
  return {
    ...node,
    ...Object.fromEntries(present),
    parentIds: node.parentIds.flatMap((id) => newIdOf(id) ?? []),
  };
}

/** The nodes as they stand to one another, their middle on the point. */
export function centreNodesOn(nodes: readonly WorkflowNode[], { x, y }: CanvasPoint) {
  const { left, top, right, bottom } = getNodesBounds(nodes, indexNodes(nodes));
  const [dx, dy] = [x - (left + right) / 2, y - (top + bottom) / 2];
  return nodes.map((node) => ({ ...node, x: node.x + dx, y: node.y + dy }));
}

/** The nodes a little further on, where they would hide others that stand at just the same place. */
export function stepAside(
  nodes: readonly WorkflowNode[],
  others: readonly WorkflowNode[],
): readonly WorkflowNode[] {
  const isHiding = nodes.some((node) =>
    others.some(({ x, y }) => Math.abs(x - node.x) < 1 && Math.abs(y - node.y) < 1),
  );
  if (!isHiding) return nodes;
  const further = nodes.map((node) => ({
    ...node,
    x: node.x + COPY_OFFSET,
    y: node.y + COPY_OFFSET,
  }));
  return stepAside(further, others);
}
