/*
 * Describes where an input comes from: the node that provides it, the kind of source, and the url
 * with an output index or a time where these apply. A frame that the child has chosen comes before
 * the picture that the parent shows.
 */
import type { GenerationInput, NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { shownPicture } from '../results/shown-picture.ts';

/** A picture or clip that is used as an input. */
export type InputSource = Omit<GenerationInput, 'role'>;

type FrameSelection = Pick<
  NodePatch,
  'selectedVideoFrameUrl' | 'selectedVideoFrameTime' | 'selectedVideoFrameSourceNodeId'
>;

export const describeSource = (
  { id: parentNodeId, type: parentNodeType }: WorkflowNode,
  source: Omit<InputSource, 'parentNodeId' | 'parentNodeType'>,
): InputSource => ({ parentNodeId, parentNodeType, ...source });

/** The picture that a parent provides. The child may have chosen a frame of a video parent. */
export function getParentInputSource(
  parent: WorkflowNode | undefined,
  child: FrameSelection = {},
): InputSource | undefined {
  if (!parent) return undefined;
  // The frame must belong to this very parent; a frame chosen from another one is ignored here.
  if (child.selectedVideoFrameUrl && child.selectedVideoFrameSourceNodeId === parent.id) {
    return selectedFrame(parent, child);
  }
  const picture = shownPicture(parent);
  // The parent itself shows a frame of a video, so the url and the time come from its own
  // selection, while the parent stays the named source.
  if (picture?.sourceKind === 'selected-video-frame') return selectedFrame(parent, parent);
  return (
    picture &&
    describeSource(parent, {
      sourceKind: picture.sourceKind,
      ...(picture.count > 1 && { sourceOutputIndex: picture.index }),
      sourceUrl: picture.url,
    })
  );
}

/**
 * Gives the clip itself, not a picture of it, and undefined while there is no result.
 */
export const getVideoResultSource = (node: WorkflowNode): InputSource | undefined =>
  node.resultUrl
    ? describeSource(node, { sourceKind: 'video-result', sourceUrl: node.resultUrl })
    : undefined;

const selectedFrame = (parent: WorkflowNode, selection: FrameSelection) =>
  describeSource(parent, {
    sourceKind: 'selected-video-frame',
    sourceUrl: selection.selectedVideoFrameUrl,
    sourceTimeSeconds: selection.selectedVideoFrameTime,
  });
