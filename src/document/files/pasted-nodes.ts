import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { copyWithResults } from '../changes/duplicate.ts';
import { createNodeId } from '../node-id.ts';
import { fitCards } from '../places/fit-cards.ts';

/**
 * Copies of nodes for pasting, with new ids. They keep the connections between them, but none to other
 * nodes, and are only as narrow as those that are copied with them ask for.
 */
export function remapPastedNodes(nodes: readonly WorkflowNode[]): readonly WorkflowNode[] {
  const newIds = new Map(nodes.map(({ id }) => [id, createNodeId()]));
  const copies = nodes.map((original): WorkflowNode => {
    const { calloutCode, groupId, ...node } = structuredClone(copyWithResults(original));
    return {
      ...replaceLinkedIds(node, (id) => newIds.get(id)),
      id: newIds.get(node.id) as string,
      ...(node.type === 'Text' && { textMode: 'editing' }),
    };
  });
  return fitCards(copies, []);
}

/** Replaces the ids of all linked nodes. Links for which `nameOf` returns nothing are removed. */
export function replaceLinkedIds(node: WorkflowNode, nameOf: (id: string) => string | undefined) {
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
