import { withoutUndefined } from '../fields.ts';
import type { WorkflowNode } from '../workflow-node.ts';
import type { NodeRef } from './node-schema.ts';
import type { AppliedNodeControls } from './run.ts';

/**
 * The generation settings that a node has now, whether a person, the assistant or a default chose
 * them.
 */
export const toAppliedNodeControls = (node: WorkflowNode) =>
  withoutUndefined({
    nodeId: node.id,
    type: node.type,
    imageModel: node.imageModel || undefined,
    videoModel: node.videoModel || undefined,
    videoDuration: node.videoDuration,
    aspectRatio: node.aspectRatio || undefined,
    resolution: node.resolution || undefined,
    videoMode: node.videoMode || undefined,
    generateAudio: node.generateAudio,
  }) as AppliedNodeControls;

interface Operation {
  type: string;
  updates?: readonly { target: NodeRef }[];
}

/**
 * The settings of every image and video node that an operation created or changed. The assistant
 * compares them with what it asked for.
 */
export function collectAppliedNodeControls(
  nodes: readonly WorkflowNode[],
  createdNodeIds: Readonly<Record<string, string>> = {},
  operation?: Operation,
) {
  const updates = operation?.type === 'updateNodes' ? (operation.updates ?? []) : [];
  const touched = new Set([
    ...Object.values(createdNodeIds),
    ...updates.map(({ target }) => target.nodeId),
  ]);
  return nodes
    .filter(({ id, type }) => touched.has(id) && (type === 'Image' || type === 'Video'))
    .map(toAppliedNodeControls);
}
