import { isAudioNodeType, isVideoNode, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { parentsOf } from './connections.ts';

export type TrimKind = 'video' | 'audio';

/** What a node cuts, when it is one that cuts. */
export function trimKindOf({ type }: Pick<WorkflowNode, 'type'>): TrimKind | undefined {
  if (type === 'Video Trim') return 'video';
  return type === 'Audio Trim' ? 'audio' : undefined;
}

/** The clip or the sound out of which a node cuts: the first that is there. */
export function getTrimSource(node: WorkflowNode, nodes: NodeIndex) {
  const fits = (parent: WorkflowNode) =>
    trimKindOf(node) === 'video' ? isVideoNode(parent) : isAudioNodeType(parent.type);
  const source = parentsOf(node, nodes).find((parent) => fits(parent) && parent.resultUrl);
  return source?.resultUrl ? { ...source, resultUrl: source.resultUrl } : undefined;
}
