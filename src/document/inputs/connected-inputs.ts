import { MAX_CONNECTED_INPUTS } from '../../../shared/catalog/common.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { getImageInputLimit, getVideoReferenceTotalLimit } from '../../../shared/providers.ts';
import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { getNodeDisplayUrl, shownPicture } from '../results/shown-picture.ts';
import { parentsOf } from './connections.ts';
import { assemblePrompt } from './prompt.ts';

/** A node whose media feed another one, and the parent through which they come. */
export interface ConnectedInput {
  source: WorkflowNode;
  parentId: string;
}

/**
 * What feeds a node, in the order in which it is sent. Cards, prompts, choices and requests all ask
 * here, so that what a person sees is what is paid for.
 */
export function getConnectedInputs(node: WorkflowNode, nodes: NodeIndex): ConnectedInput[] {
  const inputs = new Map<WorkflowNode, ConnectedInput>();
  // A style goes on from the picture that it has.
  if (node.type === 'Style' && shownPicture(node)) {
    inputs.set(node, { source: node, parentId: node.id });
  }
  for (const parent of parentsOf(node, nodes)) {
    const source = node.type === 'Video' ? withMedia(parent) : findPicture(parent, nodes);
    if (source && !inputs.has(source)) inputs.set(source, { source, parentId: parent.id });
  }
  return [...inputs.values()].slice(0, getInputLimit(node));
}

const withMedia = (node: WorkflowNode) => (getNodeDisplayUrl(node) ? node : undefined);

/**
 * The node whose picture another image gets through this one: an empty image with nothing to make a
 * picture from hands on what its own first input brings.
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

/** However many are connected, no more are sent. */
export function getInputLimit(node: WorkflowNode) {
  const modelId = getNodeModelId(node);
  if (node.type === 'Video') {
    return Math.max(MAX_CONNECTED_INPUTS, getVideoReferenceTotalLimit(modelId));
  }
  // A model that takes only one picture, or none, makes way for one that takes them all.
  const limit = getImageInputLimit(modelId);
  return limit > 1 ? Math.min(MAX_CONNECTED_INPUTS, limit) : MAX_CONNECTED_INPUTS;
}

/** The ids with two of them in each other's place; nothing unless both are there. */
export function swapIds(ids: readonly string[], a: string, b: string) {
  if (a === b || !ids.includes(a) || !ids.includes(b)) return undefined;
  return ids.map((id) => (id === a ? b : id === b ? a : id));
}

/** How many inputs stand side by side; there are never more than two rows. */
export const inputColumns = (count: number) =>
  count <= 1 ? 1 : count <= 4 ? 2 : count <= 6 ? 3 : 4;
