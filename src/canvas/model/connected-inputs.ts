import { isAudioNodeType, isVideoNode, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { getNodeImageSource } from '../../generation/input-sources.ts';
import { MAX_CONNECTED_INPUTS, parentsOf } from './connections.ts';
import type { NodeIndex } from './node-index.ts';

/** The picture, clip or sound that a node gives to its children. */
export function getInputUrl(parent: WorkflowNode) {
  if (parent.type === 'Text') return undefined;
  if (isAudioNodeType(parent.type)) return parent.resultUrl;
  return isVideoNode(parent)
    ? parent.resultUrl || parent.lastFrame
    : getNodeImageSource(parent)?.sourceUrl;
}

/** The parents that bring media, in the order in which they feed the node. */
export const getConnectedInputs = (
  node: WorkflowNode,
  nodes: NodeIndex,
  most = MAX_CONNECTED_INPUTS,
) => parentsOf(node, nodes).filter(getInputUrl).slice(0, most);

export const isImageInput = (parent: WorkflowNode) =>
  !isVideoNode(parent) && !isAudioNodeType(parent.type);

/** The ids with two of them in each other's place; nothing unless both are there. */
export function swapIds(ids: readonly string[], a: string, b: string) {
  if (a === b || !ids.includes(a) || !ids.includes(b)) return undefined;
  return ids.map((id) => (id === a ? b : id === b ? a : id));
}

/** How many inputs stand side by side; there are never more than two rows. */
export const inputColumns = (count: number) =>
  count <= 1 ? 1 : count <= 4 ? 2 : count <= 6 ? 3 : 4;
