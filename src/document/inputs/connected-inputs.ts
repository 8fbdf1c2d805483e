import { MAX_CONNECTED_INPUTS } from '../../../shared/catalog/common.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { getImageInputLimit, getVideoReferenceTotalLimit } from '../../../shared/providers.ts';
import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { getNodeDisplayUrl, shownPicture } from '../results/shown-picture.ts';
import { parentsOf } from './connections.ts';
import { assemblePrompt } from './prompt.ts';

/** A node whose media are used by another one, and the connected parent through which they come. */
interface ConnectedInput {
  source: WorkflowNode;
  parentId: string;
}

/**
 * The inputs of a node, in the order in which they are sent. The cards, the panels and the requests all
 * use this list, so that people see what is generated from.
 */
export const getConnectedInputs = (node: WorkflowNode, nodes: NodeIndex): ConnectedInput[] =>
  findAllInputs(node, nodes).slice(0, getInputLimit(node));

/** The same, with those beyond the limit, which aren't sent. */
export function findAllInputs(node: WorkflowNode, nodes: NodeIndex): ConnectedInput[] {
  const inputs = new Map<WorkflowNode, ConnectedInput>();
  // A style that has a picture is generated again from that picture.
  if (node.type === 'Style' && shownPicture(node)) {
    inputs.set(node, { source: node, parentId: node.id });
  }
  for (const parent of parentsOf(node, nodes)) {
    const source = node.type === 'Video' ? withMedia(parent) : findPicture(parent, nodes);
    if (source && !inputs.has(source)) inputs.set(source, { source, parentId: parent.id });
  }
  return [...inputs.values()];
}

const withMedia = (node: WorkflowNode) => (getNodeDisplayUrl(node) ? node : undefined);

/**
 * The node whose picture is passed on by this one. An empty image without a prompt passes on its own
 * first input.
 */
export function findPicture(parent: WorkflowNode, nodes: NodeIndex) {
  const seen = new Set<WorkflowNode>();
  let node: WorkflowNode | undefined = parent;
  while (node && !seen.has(node) && isOnlyPassage(node, nodes)) {
    seen.add(node);
    node = nodes.get(node.parentIds[0] ?? '');
  }
  return node && shownPicture(node) ? node : undefined;
}

const isOnlyPassage = (node: WorkflowNode, nodes: NodeIndex) =>
  node.type === 'Image' &&
  !shownPicture(node) &&
  !isNodeAtWork(node) &&
  !node.selectedVideoFrameSourceNodeId &&
  assemblePrompt(node, nodes) === '';

/** The most inputs that are sent. More nodes may be connected. */
export function getInputLimit(node: WorkflowNode) {
  const modelId = getNodeModelId(node);
  if (node.type === 'Video') {
    return Math.max(MAX_CONNECTED_INPUTS, getVideoReferenceTotalLimit(modelId));
  }
  // For a model that takes at most one picture, the limit is ignored: it will be replaced by one that
  // takes them all.
  const limit = getImageInputLimit(modelId);
  return limit > 1 ? Math.min(MAX_CONNECTED_INPUTS, limit) : MAX_CONNECTED_INPUTS;
}

/** The ids with these two exchanged; undefined if one of them is missing. */
export function swapIds(ids: readonly string[], a: string, b: string) {
  if (a === b || !ids.includes(a) || !ids.includes(b)) return undefined;
  return ids.map((id) => (id === a ? b : id === b ? a : id));
}

/** The number of columns on the card. There are never more than two rows. */
export const inputColumns = (count: number) =>
  count <= 1 ? 1 : count <= 4 ? 2 : count <= 6 ? 3 : 4;
