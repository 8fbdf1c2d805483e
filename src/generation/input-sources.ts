/*
 * Finds the picture with which a node takes part in another node's generation and notes where it
 * came from: the parent, the kind of source and, in a list, the index. getParentInputSource is the
 * entry for a connection and decides by the type of the parent; videos give a frame, and other
 * nodes that can bring a picture go on to getNodeImageSource. Undefined means that there is
 * nothing to use.
 */
import {
  type GenerationInput,
  isAudioNodeType,
  isVideoNode,
  type NodePatch,
  type WorkflowNode,
} from '../../shared/workflow-node.ts';
import { clampIndex } from '../canvas/model/clamp.ts';

/** A picture or clip that a node brings into another one's generation. */
export type InputSource = Omit<GenerationInput, 'role'>;

type FrameSelection = Pick<
  NodePatch,
  'selectedVideoFrameUrl' | 'selectedVideoFrameTime' | 'selectedVideoFrameSourceNodeId'
>;

export const describeSource = (
  { id: parentNodeId, type: parentNodeType }: WorkflowNode,
  source: Omit<InputSource, 'parentNodeId' | 'parentNodeType'>,
): InputSource => ({ parentNodeId, parentNodeType, ...source });

/** The picture that stands for a node. */
export function getNodeImageSource(node: WorkflowNode): InputSource | undefined {
  const variations = node.imageVariations ?? [];
  const results = node.resultUrls ?? [];
  // A picked frame goes before all generated pictures. The node is both parent and selection here,
  // as it holds the frame fields itself.
  if (node.selectedVideoFrameUrl) return selectedFrame(node, node);

  const shown = clampIndex(node.carouselIndex, variations.length);
  const isDone = ({ status, url }: (typeof variations)[number]) => status === 'success' && url;
  // If the shown variation is not done, the first finished one stands in: with the third shown but
  // failed and the first done, this gives 0. With none done it is -1, and the stored results come
  // next.
  const variation =
    variations[shown] && isDone(variations[shown]) ? shown : variations.findIndex(isDone);
  if (variation >= 0) {
    return describeSource(node, {
      sourceKind: 'image-variation',
      sourceOutputIndex: variation,
      sourceUrl: variations[variation]?.url,
    });
  }
  if (results.length > 0) {
    const sourceOutputIndex = clampIndex(node.carouselIndex, results.length);
    return describeSource(node, {
      sourceKind: 'result-url-array',
      sourceOutputIndex,
      sourceUrl: results[sourceOutputIndex],
    });
  }
  return node.resultUrl
    ? describeSource(node, { sourceKind: 'result-url', sourceUrl: node.resultUrl })
    : undefined;
}

/** What a parent brings as a picture; the child may have picked a frame of a video. */
export function getParentInputSource(
  parent: WorkflowNode | undefined,
  child: FrameSelection = {},
): InputSource | undefined {
  if (!parent || parent.type === 'Text' || isAudioNodeType(parent.type)) return undefined;
  if (!isVideoNode(parent)) return getNodeImageSource(parent);
  const { selectedVideoFrameUrl, selectedVideoFrameSourceNodeId: frameSource } = child;
  // A frame picked from another video doesn't count for this parent; one that names no source node
  // is taken as fitting.
  if (selectedVideoFrameUrl && (!frameSource || frameSource === parent.id)) {
    return selectedFrame(parent, child);
  }
  return parent.lastFrame
    ? describeSource(parent, { sourceKind: 'video-last-frame', sourceUrl: parent.lastFrame })
    : undefined;
}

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
