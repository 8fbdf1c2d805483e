import { getRequestedAspectRatio } from '../../../shared/models/aspect-ratio.ts';
import type { NodeFeed } from '../../../shared/models/node-feed.ts';
import { resolveVideoMode, type VideoInput } from '../../../shared/models/video-mode.ts';
import { canGenerateNode, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { findPicture, getInputLimit } from '../inputs/connected-inputs.ts';
import { parentsOf } from '../inputs/connections.ts';
import { getVideoSetup } from '../inputs/video-setup.ts';
import type { NodeIndex } from '../node-index.ts';
import { getNodeDisplayUrl, getResultAspectRatio } from '../results/shown-picture.ts';

/** The inputs of a node, including those that must be generated before it. */
export function getNodeFeed(node: WorkflowNode, nodes: NodeIndex): NodeFeed {
  const setup = getVideoSetup(node, nodes);
  const parents = parentsOf(node, nodes);
  const awaited = parents
    .filter((parent) => canGenerateNode(parent) && !passesMediaOn(parent, node, nodes))
    .map(({ id, type }): VideoInput => ({ id, type, isAwaited: true }));
  const inputs = [...setup.inputs, ...awaited].slice(0, getInputLimit(node));
  const ratios = inputs.map(({ id, sourceId = id }) => {
    const input = nodes.get(sourceId);
    return input && (getResultAspectRatio(input) ?? getRequestedAspectRatio(input));
  });
  return {
    inputs,
    mode:
      awaited.length > 0
        ? resolveVideoMode({ connectedNodes: inputs, videoMode: node.videoMode })
        : setup.mode,
    ratio: ratios.find(Boolean),
    isIncomplete: parents.some((parent) => parent.type !== 'Text' && !getNodeDisplayUrl(parent)),
  };
}

const passesMediaOn = (parent: WorkflowNode, { type }: WorkflowNode, nodes: NodeIndex) =>
  Boolean(type === 'Video' ? getNodeDisplayUrl(parent) : findPicture(parent, nodes));
