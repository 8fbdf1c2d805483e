import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { shownPicture } from './shown-picture.ts';

/** The changes that turn a freeze frame into an ordinary image. */
export const NO_VIDEO_FRAME = {
  selectedVideoFrameUrl: undefined,
  selectedVideoFrameTime: undefined,
  selectedVideoFrameSourceNodeId: undefined,
} satisfies NodePatch;

/** Whether an image is a freeze frame of a clip, even if its picture wasn't taken yet. */
export const isFreezeFrame = (node: WorkflowNode) =>
  node.selectedVideoFrameUrl !== undefined ||
  node.selectedVideoFrameTime !== undefined ||
  node.selectedVideoFrameSourceNodeId !== undefined;

/**
 * Turns an image into a freeze frame of a clip and connects the two. A picture of another time is
 * removed; the new one is taken automatically.
 */
export function selectVideoFrame(image: WorkflowNode, clipId: string, seconds: number): NodePatch {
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

/** Whether an image is a freeze frame, which is taken from its clip and never generated. */
export const showsVideoFrame = (node: WorkflowNode) =>
  node.type === 'Image' &&
  node.selectedVideoFrameTime !== undefined &&
  Boolean(node.selectedVideoFrameSourceNodeId);

/** The clip of a freeze frame, once it has a result. */
export function getVideoFrameSource(image: WorkflowNode, nodes: NodeIndex) {
  const clip = nodes.get((showsVideoFrame(image) && image.selectedVideoFrameSourceNodeId) || '');
  return clip?.resultUrl ? { ...clip, resultUrl: clip.resultUrl } : undefined;
}

const hasLostItsClip = (node: WorkflowNode) =>
  node.type === 'Image' &&
  isFreezeFrame(node) &&
  !node.parentIds.includes(node.selectedVideoFrameSourceNodeId ?? '');

/**
 * Turns freeze frames that are no longer connected to their clip into ordinary images. They keep their
 * picture.
 */
export function releaseVideoFrames(nodes: readonly WorkflowNode[]): readonly WorkflowNode[] {
  if (!nodes.some(hasLostItsClip)) return nodes;
  return nodes.map((node) => (hasLostItsClip(node) ? { ...node, ...asResult(node) } : node));
}

function asResult(node: WorkflowNode): NodePatch {
  const resultUrl = shownPicture(node)?.url;
  // In older versions, such an image could still generate pictures. Then those were shown, and not the
  // frame.
  if (!resultUrl || node.providerGeneration) return NO_VIDEO_FRAME;
  return { ...NO_VIDEO_FRAME, resultUrl, status: node.status === 'idle' ? 'success' : node.status };
}
