/*
 * Gathers what a node's model will receive: the inputs that are ready, merged with those still to
 * be generated, then the video mode, aspect ratio and line count that follow from them. The merged
 * list is ordered and cut first, because the other values are derived from it.
 */
import { getRequestedAspectRatio } from '../../../shared/models/aspect-ratio.ts';
import type { NodeFeed } from '../../../shared/models/node-feed.ts';
import {
  orderFrames,
  resolveVideoMode,
  type VideoInput,
} from '../../../shared/models/video-mode.ts';
import {
  canGenerateNode,
  isVideoNodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { findPicture, getInputLimit } from '../inputs/connected-inputs.ts';
import { parentsOf } from '../inputs/connections.ts';
import { getTrimSource } from '../inputs/trim-source.ts';
import { getVideoSetup } from '../inputs/video-setup.ts';
import type { NodeIndex } from '../node-index.ts';
import { getNodeDisplayUrl, getResultAspectRatio } from '../results/shown-picture.ts';

/** The inputs of a node, including those that must be generated before it. */
export function getNodeFeed(
  node: WorkflowNode,
  nodes: NodeIndex,
  setup = getVideoSetup(node, nodes),
): NodeFeed {
  const parents = parentsOf(node, nodes);
  // Parents that can be generated but have no media to pass on yet.
  const awaited = parents
    .filter((parent) => canGenerateNode(parent) && !passesMediaOn(parent, node, nodes))
    .map(({ id, type }): VideoInput => ({ id, type, isAwaited: true }));
  // Sorting must come before the cut. Awaited inputs are appended last, so with a limit of 2 and
  // the parents a, b, c, an awaited b would otherwise be lost instead of c.
  const inputs = [...setup.inputs, ...awaited]
    .sort((a, b) => node.parentIds.indexOf(a.id) - node.parentIds.indexOf(b.id))
    .slice(0, getInputLimit(node));
  // The mode of the setup doesn't count the awaited inputs, so it is worked out again when there
  // are some.
  const mode =
    awaited.length > 0
      ? resolveVideoMode({ connectedNodes: inputs, videoMode: node.videoMode })
      : setup.mode;
  // The start frame's ratio should come first, whatever the order of connecting. A frame's place
  // may be empty, hence the check below.
  const inOrder = mode === 'frame-to-frame' ? orderFrames(node, inputs) : inputs;
  const ratios = inOrder.map((input) => {
    const media = input && findMeasured(input, nodes);
    return media && (getResultAspectRatio(media) ?? getRequestedAspectRatio(media));
  });
  return {
    inputs,
    mode,
    ratio: ratios.find(Boolean),
    lines: countLines(inputs, nodes),
    isIncomplete: parents.some((parent) => parent.type !== 'Text' && !getNodeDisplayUrl(parent)),
  };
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
  // "1920/1080" gives 1080 lines. A plain ratio such as "16/9" gives 9, which is too small to be a
  // measure in pixels, and a missing one gives 0; both end as undefined.
  const [width = 0, height = 0] = resultAspectRatio.split('/').map(Number);
  const lines = Math.min(width, height);
  return lines > 100 ? lines : undefined;
}

const passesMediaOn = (parent: WorkflowNode, { type }: WorkflowNode, nodes: NodeIndex) =>
  Boolean(type === 'Video' ? getNodeDisplayUrl(parent) : findPicture(parent, nodes));
