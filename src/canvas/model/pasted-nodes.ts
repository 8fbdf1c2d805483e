/*
 * Gives copied nodes new ids and moves a group of nodes to a point. All new ids are drawn before
 * the first node is rewritten, so a reference can lead to a node that comes later in the list.
 * References to nodes outside the group are dropped, except in generationInputs, which keep the
 * old parent id.
 */
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { keepResults } from './duplicate.ts';
import { indexNodes } from './node-index.ts';
import { getNodesBounds } from './node-size.ts';
import type { CanvasPoint } from './points.ts';

/**
 * Copies for another place or another canvas: with identities of their own, connected with one
 * another as their originals were, and with nothing else.
 */
export function remapPastedNodes(nodes: readonly WorkflowNode[]): WorkflowNode[] {
  const newIds = new Map(nodes.map(({ id }) => [id, crypto.randomUUID() as string]));
  const newIdOf = (id: string | undefined) => newIds.get(id ?? '');
  return nodes.map((original) => {
    const { calloutCode, groupId, ...node } = structuredClone(keepResults(original));
    const frameSource = newIdOf(node.selectedVideoFrameSourceNodeId);
    // A time means nothing without its video. When the source wasn't copied and no picture of the
    // frame exists, the time goes too.
    const isFrameLost =
      node.selectedVideoFrameSourceNodeId && !frameSource && !node.selectedVideoFrameUrl;
    const links = {
      frameInputs: node.frameInputs?.flatMap(({ nodeId, order }) => {
        const id = newIdOf(nodeId);
        return id ? { nodeId: id, order } : [];
      }),
      selectedVideoFrameSourceNodeId: frameSource,
      selectedVideoFrameTime: isFrameLost ? undefined : node.selectedVideoFrameTime,
      linkedVideoNodeId: newIdOf(node.linkedVideoNodeId),
      referenceSourceNodeId: newIdOf(node.referenceSourceNodeId),
      generationInputs: node.generationInputs?.map((input) => ({
        ...input,
        parentNodeId: newIdOf(input.parentNodeId) ?? input.parentNodeId,
      })),
    };
    // Only fields that the node had are written back, so the copy gets no extra keys that hold
    // undefined.
    const present = Object.entries(links).filter(([field]) => field in node);
    return {
      ...node,
      ...Object.fromEntries(present),
      id: newIdOf(node.id) as string,
      parentIds: node.parentIds.flatMap((id) => newIdOf(id) ?? []),
      ...(node.type === 'Text' && { textMode: 'editing' }),
    };
  });
}

/** The nodes as they stand to one another, their middle on the point. */
export function centreNodesOn(nodes: readonly WorkflowNode[], { x, y }: CanvasPoint) {
  const { left, top, right, bottom } = getNodesBounds(nodes, indexNodes(nodes));
  // A group from 100 to 300 has its middle at 200; for x = 500 every node moves by 300.
  const [dx, dy] = [x - (left + right) / 2, y - (top + bottom) / 2];
  return nodes.map((node) => ({ ...node, x: node.x + dx, y: node.y + dy }));
}
