/*
 * Decides whether one node may feed another, and what a new video parent writes into the image it
 * feeds. canConnectNodes holds the rules for a person and isConnectionAllowed those for an agent,
 * and both rely on the same checks of video parents and frames. The checks find existing edges
 * through the parentIds of the nodes they are given and change nothing themselves. What
 * selectVideoFrame returns is a patch to apply together with the new edge.
 */
import { findVideoModel } from '../../../shared/providers.ts';
import {
  isAudioNodeType,
  isReferenceNodeType,
  isVideoNode,
  type NodePatch,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from './node-index.ts';

/** However many nodes feed another, only the first ones count as its inputs. */
export const MAX_CONNECTED_INPUTS = 8;
/**
 * Only parents of a Video count against this; an image has its own rule in selectVideoFrame.
 */
const MAX_VIDEO_PARENTS = 3;

/** Which types each type may feed when an agent connects them. */
export const NODE_CONNECTION_TARGETS: Readonly<Record<NodeType, readonly NodeType[]>> = {
  Text: ['Image', 'Video'],
  Image: ['Image', 'Video'],
  Video: ['Image', 'Video', 'Video Trim'],
  'Video Trim': ['Image', 'Video'],
  Style: ['Image', 'Video'],
  Character: ['Image', 'Video'],
  Product: ['Image', 'Video'],
  Background: ['Image', 'Video'],
  Audio: ['Audio Trim', 'Video'],
  'Audio Trim': ['Audio Trim', 'Video'],
  Link: [],
};

/** Whether a person may draw a connection from the source to the target. */
export function canConnectNodes(
  sourceId: string,
  targetId: string,
  nodes: readonly WorkflowNode[],
): boolean {
  const index = indexNodes(nodes);
  const source = index.get(sourceId);
  const target = index.get(targetId);
  // An unknown id refuses the connection here, so the checks below can rely on both nodes.
  if (!source || !target || wouldCreateCycle(sourceId, targetId, nodes)) return false;
  if (exceedsVideoParentLimit(source, target, nodes)) return false;
  if (exceedsMinimaxReferenceLimits(source, target, index)) return false;

  if (isAudioNodeType(source.type)) {
    return (
      target.type === 'Audio Trim' ||
      (target.type === 'Video' && Boolean(modelOf(target)?.supportsReferenceAudios))
    );
  }
  if (isAudioNodeType(target.type) || target.type === 'Text') return false;
  if (source.type === 'Text') return target.type === 'Image' || target.type === 'Video';
  if (isReferenceNodeType(source.type)) return true;
  if (isVideoNode(source)) {
    // Any answer but 'refused' lets the edge through, even the empty patch for a video that
    // already feeds the image.
    return target.type === 'Image'
      ? selectVideoFrame(source, target, nodes) !== 'refused'
      : isVideoNode(target);
  }
  return source.type !== 'Image' || target.type === 'Image' || target.type === 'Video';
}

/** The stricter rule for connections that agents ask for. */
export function isConnectionAllowed(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: readonly WorkflowNode[],
): boolean {
  return (
    source.id !== target.id &&
    NODE_CONNECTION_TARGETS[source.type].includes(target.type) &&
    selectVideoFrame(source, target, nodes) !== 'refused' &&
    !exceedsVideoParentLimit(source, target, nodes)
  );
}

export function wouldCreateCycle(
  sourceId: string,
  targetId: string,
  nodes: readonly WorkflowNode[],
): boolean {
  const childrenOf = Map.groupBy(
    nodes.flatMap(({ id, parentIds }) => parentIds.map((parentId) => ({ id, parentId }))),
    ({ parentId }) => parentId,
  );
  // The target is in the set from the start, so connecting a node to itself counts as a cycle. If
  // A feeds B, asking for B to A starts at A, reaches its child B, which is the source, and
  // returns true.
  const reached = new Set([targetId]);
  // A Set also visits what is added during the loop, so this follows every chain once.
  for (const id of reached) for (const child of childrenOf.get(id) ?? []) reached.add(child.id);
  return reached.has(sourceId);
}

export function exceedsVideoParentLimit(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: readonly WorkflowNode[],
): boolean {
  if (!isVideoNode(source) || target.type !== 'Video') return false;
  // An edge that exists adds no parent, so it passes even when the limit is reached.
  if (target.parentIds.includes(source.id)) return false;
  return parentsOf(target, indexNodes(nodes)).filter(isVideoNode).length >= MAX_VIDEO_PARENTS;
}

/** An image that shows a frame of one video takes no second video. */
export function hasVideoFrameSourceConflict(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: readonly WorkflowNode[],
): boolean {
  // These compare with undefined because a time of 0 is a chosen frame too: selectVideoFrame
  // writes exactly that.
  const showsFrame =
    target.selectedVideoFrameUrl !== undefined ||
    target.selectedVideoFrameTime !== undefined ||
    target.selectedVideoFrameSourceNodeId !== undefined;
  return (
    target.type === 'Image' &&
    isVideoNode(source) &&
    showsFrame &&
    !target.parentIds.includes(source.id) &&
    parentsOf(target, indexNodes(nodes)).some(isVideoNode)
  );
}

/** What a new video parent writes into an image: a blank one starts from the video's first frame. */
export function selectVideoFrame(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: readonly WorkflowNode[],
): NodePatch | 'refused' {
  if (!isVideoNode(source) || target.type !== 'Image') return {};
  if (target.parentIds.includes(source.id)) return {};
  const index = indexNodes(nodes);
  // An image without parents passes, since every() is true for an empty list. A parent id that
  // leads to no node counts as something other than text and refuses the video.
  const fedByTextOnly = target.parentIds.every((id) => index.get(id)?.type === 'Text');
  if (!isBlankImage(target) || !fedByTextOnly) return 'refused';
  return { selectedVideoFrameTime: 0, selectedVideoFrameSourceNodeId: source.id };
}

/**
 * Empty lists and variations without a url leave an image blank. A frame time alone does so too,
 * as it is not looked at here.
 */
const isBlankImage = (node: WorkflowNode) =>
  node.status === 'idle' &&
  !node.resultUrl &&
  !node.resultUrls?.length &&
  !node.imageVariations?.some(({ url }) => url) &&
  !node.providerGeneration &&
  !node.generationInputs &&
  !node.selectedVideoFrameUrl &&
  !node.selectedVideoFrameSourceNodeId;

const modelOf = (node: WorkflowNode) => findVideoModel(node.videoModel || node.model);

/**
 * Keeps the order of parentIds and drops ids that lead to no node.
 */
export const parentsOf = (node: WorkflowNode, nodes: NodeIndex) =>
  node.parentIds.flatMap((id) => nodes.get(id) ?? []);

function exceedsMinimaxReferenceLimits(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: NodeIndex,
): boolean {
  const modelId = target.videoModel || target.model;
  if (target.type !== 'Video' || !modelId.toLowerCase().includes('minimax-h3')) return false;
  // The source comes from the same index as the parents, so the Set doesn't count an existing
  // parent twice. Text goes before the cut and takes none of the eight places; whatever comes
  // after the eighth input has no effect on the limits.
  const inputs = [...new Set([...parentsOf(target, nodes), source])]
    .filter(({ type }) => type !== 'Text')
    .slice(0, MAX_CONNECTED_INPUTS);
  const videos = inputs.filter(isVideoNode).length;
  const audios = inputs.filter(({ type }) => isAudioNodeType(type)).length;
  const images = inputs.length - videos - audios;
  // One or two images alone don't count as references, so they pass without a look at the limits.
  // A third image, any audio, a second video, or a video together with an image does.
  const usesReferences =
    audios > 0 ||
    videos > 1 ||
    images >= 3 ||
    (videos > 0 && images > 0) ||
    target.videoMode === 'reference';
  if (!usesReferences) return false;
  const model = modelOf(target);
  // A model that isn't found has limits of 0, which refuse every kind of reference, and no limit
  // on the total.
  return (
    images > (model?.maxReferenceImages ?? 0) ||
    videos > (model?.maxReferenceVideos ?? 0) ||
    audios > (model?.maxReferenceAudios ?? 0) ||
    inputs.length > (model?.maxTotalReferences ?? Number.POSITIVE_INFINITY) ||
    Boolean(target.frameInputs?.length)
  );
}
