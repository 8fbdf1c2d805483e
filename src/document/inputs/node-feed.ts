import {
  getRequestedAspectRatio,
  parseAspectRatioLabel,
} from '../../../shared/models/aspect-ratio.ts';
import type { NodeFeed } from '../../../shared/models/node-feed.ts';
import {
  orderFrames,
  resolveVideoMode,
  type VideoInput,
} from '../../../shared/models/video-mode.ts';
import {
  canGenerateNode,
  isReferenceNodeType,
  isVideoNodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import {
  getNodeDisplayUrl,
  getResultAspectRatio,
  shownResultIndex,
} from '../results/shown-picture.ts';
import { findAllInputs, findPicture, getInputLimit } from './connected-inputs.ts';
import { parentsOf } from './connections.ts';
import { getTrimSource } from './trim-source.ts';
import { getVideoSetup } from './video-setup.ts';

/** The inputs of a node, including those that must be generated before it. */
export function getNodeFeed(
  node: WorkflowNode,
  nodes: NodeIndex,
  setup = getVideoSetup(node, nodes),
): NodeFeed {
  const parents = parentsOf(node, nodes);
  const awaited = parents
    .filter((parent) => canGenerateNode(parent) && !passesMediaOn(parent, node, nodes))
    .map(({ id, type }): VideoInput => ({ id, type, isAwaited: true }));
  const inputs = [...setup.inputs, ...awaited]
    .sort((a, b) => node.parentIds.indexOf(a.id) - node.parentIds.indexOf(b.id))
    .slice(0, getInputLimit(node));
  const mode =
    awaited.length > 0
      ? resolveVideoMode({ connectedNodes: inputs, videoMode: node.videoMode })
      : setup.mode;
  const inOrder = mode === 'frame-to-frame' ? orderFrames(node, inputs) : inputs;
  const isAsset = (input: VideoInput | undefined) => !!input && isReferenceNodeType(input.type);
  const pictures = inOrder.filter((input) => !isAsset(input));
  const shaping = [...pictures, ...inOrder.filter(isAsset)];
  const ratios = shaping.map((input) => {
    const media = input && findMeasured(input, nodes);
    return media && (getResultAspectRatio(media) ?? getRequestedAspectRatio(media));
  });
  const ratio = ratios.find(Boolean);
  const ownRatio = getOwnRatio(node);
  const keepsShape = pictures.length > 1 && hasOtherShape(node, pictures[0], ratio, ownRatio);
  return {
    inputs,
    unsent: findAllInputs(node, nodes).length + awaited.length - inputs.length,
    mode,
    ratio: keepsShape ? ownRatio : ratio,
    ownRatio,
    lines: countLines(inputs, nodes),
    isIncomplete: parents.some((parent) => parent.type !== 'Text' && !getNodeDisplayUrl(parent)),
  };
}

/** Says that more inputs are connected than any order has. */
export function describeUnsent({ inputs, unsent = 0 }: NodeFeed) {
  const others = `${unsent} ${unsent === 1 ? 'doesn’t' : 'don’t'}`;
  return unsent > 0 && `Only the first ${inputs.length} inputs go along, ${others}.`;
}

/**
 * The shape of the node's result: the one that was ordered, as long as the model has kept to it roughly.
 * The nearest option to the measured one may be another.
 */
function getOwnRatio(node: WorkflowNode) {
  if (!getNodeDisplayUrl(node)) return undefined;
  const made = getResultAspectRatio(node);
  const { aspectRatio } =
    (node.type === 'Video'
      ? node.lastVideoGenerationSettings
      : node.carouselSettings?.[shownResultIndex(node)]) ?? {};
  const ordered = parseAspectRatioLabel(aspectRatio);
  const isKept = ordered && made && Math.abs(Math.log(made / ordered)) < 0.1;
  return isKept ? ordered : made;
}

/**
 * Whether the node's picture was made with its first input, but in quite another shape. Another input has
 * given it that, and a better one may take its place now.
 */
function hasOtherShape(
  { type, generationInputs = [] }: WorkflowNode,
  first: VideoInput | undefined,
  ratio = 1,
  ownRatio = ratio,
) {
  const wasThere = generationInputs.some(({ parentNodeId }) => parentNodeId === first?.id);
  return type === 'Image' && wasThere && Math.abs(Math.log(ownRatio / ratio)) > 0.25;
}

/** The node whose measures an input has. A clip that isn't cut yet has those of the whole one. */
function findMeasured({ id, sourceId = id }: VideoInput, nodes: NodeIndex) {
  const input = nodes.get(sourceId);
  const isUncut = input?.type === 'Video Trim' && !input.resultUrl;
  return isUncut ? getTrimSource(input, nodes) : input;
}

/** The lines of the first clip. They are known once it was measured, since its ratio is noted in pixels. */
function countLines(inputs: readonly VideoInput[], nodes: NodeIndex) {
  const clip = inputs.find(({ type }) => isVideoNodeType(type));
  const { resultAspectRatio = '' } = (clip && findMeasured(clip, nodes)) ?? {};
  const [width = 0, height = 0] = resultAspectRatio.split('/').map(Number);
  const lines = Math.min(width, height);
  return lines > 100 ? lines : undefined;
}

const passesMediaOn = (parent: WorkflowNode, { type }: WorkflowNode, nodes: NodeIndex) =>
  Boolean(type === 'Video' ? getNodeDisplayUrl(parent) : findPicture(parent, nodes));
