import { withoutAbsent } from '../fields.ts';
import type { WorkflowNode } from '../workflow-node.ts';
import type { NodeRef } from './node-schema.ts';
import type { AppliedNodeControls } from './run.ts';

/** The controls that a node has now, whoever chose them. */
export const toAppliedNodeControls = (node: WorkflowNode) =>
  withoutAbsent({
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

/** Of each picture and clip that an operation made or changed, so that the assistant can check itself. */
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
