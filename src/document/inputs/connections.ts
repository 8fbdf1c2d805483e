/*
 * Decides whether one node may feed another. For a person, refuseConnection runs through the
 * checks and returns the first reason against it; for an agent, isConnectionAllowed starts from a
 * fixed table of types. Both share the limit on clips and the rule for images that take a frame
 * from a video. All of them look parents up in the node index, and the search for loops keeps a
 * list of children for each index.
 */
import { MAX_CONNECTED_INPUTS } from '../../../shared/catalog/common.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { findVideoModel } from '../../../shared/providers.ts';
import {
  isAudioNodeType,
  isReferenceNodeType,
  isVideoNode,
  type NodePatch,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { isFreezeFrame } from '../results/video-moment.ts';

const MAX_VIDEO_PARENTS = 3;

/** For each type, the types that it can feed in a connection made by an agent. */
export const NODE_CONNECTION_TABLE: Readonly<Record<NodeType, readonly NodeType[]>> = {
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

/**
 * Refused as targets whatever the source is, before its type is looked at.
 */
const TYPES_WITHOUT_INPUTS: readonly NodeType[] = ['Text', 'Audio', 'Link'];

/** The reason why two nodes can't be connected. */
export type ConnectionRefusal =
  'loop' | 'inputs' | 'clips' | 'references' | 'sounds' | 'moment' | 'type';

/** Whether a person may connect the source to the target. */
export const canConnectNodes = (sourceId: string, targetId: string, nodes: NodeIndex): boolean =>
  refuseConnection(sourceId, targetId, nodes) === undefined;

/**
 * The order decides which reason is given: a fourth clip is refused as clips even if it would also
 * exceed the model's references. The checks for sounds and moments must come before takesType,
 * which answers no to audio for a video and to a video for an image.
 */
export function refuseConnection(
  sourceId: string,
  targetId: string,
  nodes: NodeIndex,
): ConnectionRefusal | undefined {
  const source = nodes.get(sourceId);
  const target = nodes.get(targetId);
  if (!source || !target) return 'type';
  // A node connected to itself is refused here too, as the search starts with the target.
  if (wouldCreateCycle(sourceId, targetId, nodes)) return 'loop';
  if (TYPES_WITHOUT_INPUTS.includes(target.type)) return 'inputs';
  if (exceedsVideoParentLimit(source, target, nodes)) return 'clips';
  if (exceedsMinimaxReferenceLimits(source, target, nodes)) return 'references';
  if (isAudioNodeType(source.type) && target.type === 'Video') {
    // This depends on the model chosen for the target, so the same connection can become possible
    // after a change of model. A model that isn't found takes no sounds.
    return modelOf(target)?.supportsReferenceAudios ? undefined : 'sounds';
  }
  // The image must be blank and have no parents but texts, unless this video is already one of
  // them.
  if (isVideoNode(source) && target.type === 'Image') {
    const takesMoment =
      getVideoFrameSelectionDefaults(source, target, nodes) !== 'refused' &&
      !hasVideoFrameSourceConflict(source, target, nodes);
    return takesMoment ? undefined : 'moment';
  }
  return takesType(source, target) ? undefined : 'type';
}

/**
 * The order matters: audio is settled first, so the later lines deal only with nodes that aren't
 * audio.
 */
function takesType(source: WorkflowNode, target: WorkflowNode) {
  if (isAudioNodeType(source.type)) return target.type === 'Audio Trim';
  if (isAudioNodeType(target.type)) return false;
  if (target.type === 'Video Trim') return isVideoNode(source);
  if (source.type === 'Text') return target.type === 'Image' || target.type === 'Video';
  if (isReferenceNodeType(source.type)) return true;
  if (isVideoNode(source)) return target.type === 'Video';
  return source.type !== 'Image' || target.type === 'Image' || target.type === 'Video';
}

/** The stricter rule for connections that agents ask for. */
export function isConnectionAllowed(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: NodeIndex,
): boolean {
  // The table lets an image feed an image, so the ids must be compared to keep a node from feeding
  // itself. It also lets a video feed any image, so the state of the image is checked separately.
  return (
    source.id !== target.id &&
    NODE_CONNECTION_TABLE[source.type].includes(target.type) &&
    getVideoFrameSelectionDefaults(source, target, nodes) !== 'refused' &&
    !exceedsVideoParentLimit(source, target, nodes)
  );
}

/**
 * Searches from the target on. Most targets feed no other node yet, so this is fast for many sources.
 */
export function wouldCreateCycle(sourceId: string, targetId: string, nodes: NodeIndex): boolean {
  const children = indexChildren(nodes);
  const reached = new Set([targetId]);
  // A Set also visits what is added during the loop, so this follows every chain once.
  for (const id of reached) for (const childId of children.get(id) ?? []) reached.add(childId);
  return reached.has(sourceId);
}

/**
 * The children of each node. The result is kept even while the target gains inputs, since these don't
 * change what the target feeds.
 */
const childIndexes = new WeakMap<NodeIndex, ReadonlyMap<string, readonly string[]>>();

/**
 * The cache goes by the identity of the index: many sources tried against one index cost a single
 * pass over the nodes, and a new index gets its own list. The weak key lets the list go together
 * with its index.
 */
function indexChildren(nodes: NodeIndex) {
  let index = childIndexes.get(nodes);
  if (!index) {
    const children = new Map<string, string[]>();
    for (const { id, parentIds } of nodes.values()) {
      for (const parentId of parentIds) {
        const own = children.get(parentId);
        if (own) own.push(id);
        else children.set(parentId, [id]);
      }
    }
    index = children;
    childIndexes.set(nodes, index);
  }
  return index;
}

export function exceedsVideoParentLimit(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: NodeIndex,
): boolean {
  if (!isVideoNode(source) || target.type !== 'Video') return false;
  // Connecting a parent again adds no clip, so it passes even when the video is full.
  if (target.parentIds.includes(source.id)) return false;
  // Ids whose node is gone are skipped by parentsOf and take up none of the three places.
  return parentsOf(target, nodes).filter(isVideoNode).length >= MAX_VIDEO_PARENTS;
}

/** Whether the image already shows a frame of another video. */
export function hasVideoFrameSourceConflict(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: NodeIndex,
): boolean {
  return (
    target.type === 'Image' &&
    isVideoNode(source) &&
    isFreezeFrame(target) &&
    !target.parentIds.includes(source.id) &&
    parentsOf(target, nodes).some(isVideoNode)
  );
}

/** The changes for an image that gets a video as input: an empty image shows the video's first frame. */
export function getVideoFrameSelectionDefaults(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: NodeIndex,
): NodePatch | 'refused' {
  // An empty patch means that the connection is fine and nothing has to change, so callers must
  // compare with 'refused' and not look for an empty result.
  if (!isVideoNode(source) || target.type !== 'Image') return {};
  if (target.parentIds.includes(source.id)) return {};
  // This holds for an image without parents too. A parent id whose node is missing doesn't count
  // as a text, so the image is refused.
  const fedByTextOnly = target.parentIds.every((id) => nodes.get(id)?.type === 'Text');
  if (!isBlankImage(target) || !fedByTextOnly) return 'refused';
  return { selectedVideoFrameTime: 0, selectedVideoFrameSourceNodeId: source.id };
}

/**
 * Being idle without a picture isn't enough: traces of an earlier generation or a chosen frame
 * also make an image not blank. Variations count only if they have a url.
 */
export const isBlankImage = (node: WorkflowNode) =>
  node.status === 'idle' &&
  !node.resultUrl &&
  !node.resultUrls?.length &&
  !node.imageVariations?.some(({ url }) => url) &&
  !node.providerGeneration &&
  !node.generationInputs &&
  !node.selectedVideoFrameUrl &&
  !node.selectedVideoFrameSourceNodeId;

const modelOf = (node: WorkflowNode) => findVideoModel(getNodeModelId(node));

/**
 * Keeps the order of parentIds and leaves out ids that have no node.
 */
export const parentsOf = (node: WorkflowNode, nodes: NodeIndex) =>
  node.parentIds.flatMap((id) => nodes.get(id) ?? []);

function exceedsMinimaxReferenceLimits(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: NodeIndex,
): boolean {
  const modelId = getNodeModelId(target);
  if (target.type !== 'Video' || !modelId.toLowerCase().includes('minimax-h3')) return false;
  // The Set keeps a source that is already a parent from being counted twice. Texts are removed
  // before the cut, so they take no place among the inputs.
  const inputs = [...new Set([...parentsOf(target, nodes), source])]
    .filter(({ type }) => type !== 'Text')
    .slice(0, MAX_CONNECTED_INPUTS);
  const videos = inputs.filter(isVideoNode).length;
  const audios = inputs.filter(({ type }) => isAudioNodeType(type)).length;
  // Whatever is neither clip nor sound counts as an image, including styles and characters.
  const images = inputs.length - videos - audios;
  // One or two images, or a single clip, don't count as references unless the video is set to that
  // mode. One clip with one image does, and then the model's limits apply.
  const usesReferences =
    audios > 0 ||
    videos > 1 ||
    images >= 3 ||
    (videos > 0 && images > 0) ||
    target.videoMode === 'reference';
  if (!usesReferences) return false;
  const model = modelOf(target);
  // A limit that the model doesn't state counts as zero for each kind, but as no limit for the
  // total.
  return (
    images > (model?.maxReferenceImages ?? 0) ||
    videos > (model?.maxReferenceVideos ?? 0) ||
    audios > (model?.maxReferenceAudios ?? 0) ||
    inputs.length > (model?.maxTotalReferences ?? Number.POSITIVE_INFINITY)
  );
}
