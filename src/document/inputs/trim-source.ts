import { isAudioNodeType, isVideoNode, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { parentsOf } from './connections.ts';

type TrimKind = 'video' | 'audio';

/** The kind of media that a trim node cuts; undefined for other types. */
export function trimKindOf({ type }: Pick<WorkflowNode, 'type'>): TrimKind | undefined {
  if (type === 'Video Trim') return 'video';
  return type === 'Audio Trim' ? 'audio' : undefined;
}

/** The first connected clip or sound, which a trim node cuts. */
export function getTrimSource(node: WorkflowNode, nodes: NodeIndex) {
  const fits = (parent: WorkflowNode) =>
    trimKindOf(node) === 'video' ? isVideoNode(parent) : isAudioNodeType(parent.type);
  const source = parentsOf(node, nodes).find((parent) => fits(parent) && parent.resultUrl);
  return source?.resultUrl ? { ...source, resultUrl: source.resultUrl } : undefined;
}
