import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { shownPicture } from './shown-picture.ts';

/** What makes an image stand for a moment of a clip. */
export const NO_MOMENT = {
  selectedVideoFrameUrl: undefined,
  selectedVideoFrameTime: undefined,
  selectedVideoFrameSourceNodeId: undefined,
} satisfies NodePatch;

/** Whether an image stands for a moment of a clip, with the picture of it or still without. */
export const hasMoment = (node: WorkflowNode) =>
  node.selectedVideoFrameUrl !== undefined ||
  node.selectedVideoFrameTime !== undefined ||
  node.selectedVideoFrameSourceNodeId !== undefined;

/**
 * Makes an image stand for a moment of the clip, which feeds it from then on. The picture of another
 * moment goes: that of this one is taken by itself.
 */
export function chooseMoment(image: WorkflowNode, clipId: string, seconds: number): NodePatch {
  const { parentIds, resultUrl, selectedVideoFrameUrl: frame } = image;
  const isShown =
    image.selectedVideoFrameSourceNodeId === clipId && image.selectedVideoFrameTime === seconds;
  return {
    selectedVideoFrameSourceNodeId: clipId,
    selectedVideoFrameTime: seconds,
    parentIds: parentIds.includes(clipId) ? parentIds : [...parentIds, clipId],
    ...(frame &&
      !isShown && {
        selectedVideoFrameUrl: undefined,
        ...(resultUrl === frame && { resultUrl: undefined, status: 'idle' }),
      }),
  };
}

/** An image that stands for a moment of a video is taken from it, and nobody is asked to make it. */
export const showsVideoFrame = (node: WorkflowNode) =>
  node.type === 'Image' &&
  node.selectedVideoFrameTime !== undefined &&
  Boolean(node.selectedVideoFrameSourceNodeId);

/** The clip from which such an image is taken, once there is one. */
export function getMomentSource(image: WorkflowNode, nodes: NodeIndex) {
  const clip = nodes.get((showsVideoFrame(image) && image.selectedVideoFrameSourceNodeId) || '');
  return clip?.resultUrl ? { ...clip, resultUrl: clip.resultUrl } : undefined;
}

const hasLostItsClip = (node: WorkflowNode) =>
  node.type === 'Image' &&
  hasMoment(node) &&
  !node.parentIds.includes(node.selectedVideoFrameSourceNodeId ?? '');

/** An image whose clip no longer feeds it is one like any other, and keeps the picture that it shows. */
export function releaseMoments(nodes: readonly WorkflowNode[]): readonly WorkflowNode[] {
  if (!nodes.some(hasLostItsClip)) return nodes;
  return nodes.map((node) => (hasLostItsClip(node) ? { ...node, ...asResult(node) } : node));
}

function asResult(node: WorkflowNode): NodePatch {
  const resultUrl = shownPicture(node)?.url;
  // Earlier versions made pictures with an image that had lost its clip: those it showed.
  if (!resultUrl || node.providerGeneration) return NO_MOMENT;
  return { ...NO_MOMENT, resultUrl, status: node.status === 'idle' ? 'success' : node.status };
}
