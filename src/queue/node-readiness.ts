import {
  canGenerateNode,
  isNodeAtWork,
  isReferenceNodeType,
  type NodePatch,
  type WorkflowNode,
} from '../../shared/workflow-node.ts';
import type { NodeIndex } from '../canvas/model/node-index.ts';
import { getNodeOutputs } from '../canvas/model/node-media.ts';
import { hasResult } from '../generation/image-results.ts';
import { assemblePrompt } from '../generation/prompt.ts';

/** Whether the node has something for its children, whatever became of its last run. */
export const hasOutput = (node: WorkflowNode) =>
  getNodeOutputs(node).length > 0 || Boolean(node.selectedVideoFrameUrl);

/** How a node looks that is no longer waited for. */
export const settle = (node: WorkflowNode): NodePatch => ({
  status: hasResult(node) ? 'success' : 'idle',
});

/**
 * Whether the node can be used as an input of an image or a video. An empty image with nothing to
 * make a picture from hands the picture of its own first parent on to other images.
 */
export function isInputReady(parent: WorkflowNode, child: WorkflowNode, nodes: NodeIndex) {
  if (isNodeAtWork(parent)) return false;
  return hasOutput(parent) || (child.type === 'Image' && passesInputOn(parent, nodes));
}

export function passesInputOn(node: WorkflowNode, nodes: NodeIndex) {
  const seen = new Set<string>();
  let current: WorkflowNode | undefined = node;
  while (current?.type === 'Image' && !hasOutput(current) && !seen.has(current.id)) {
    if (isNodeAtWork(current) || hasTask(current, nodes)) return false;
    seen.add(current.id);
    current = nodes.get(current.parentIds[0] ?? '');
  }
  return current !== undefined && !isNodeAtWork(current) && isPicture(current);
}

/** Videos give a picture only by their last frame. */
const isPicture = (node: WorkflowNode) =>
  node.type === 'Image' || isReferenceNodeType(node.type)
    ? hasOutput(node)
    : canGenerateNode(node) && Boolean(node.lastFrame);

const hasTask = (node: WorkflowNode, nodes: NodeIndex) =>
  Boolean(node.selectedVideoFrameSourceNodeId || assemblePrompt(node, nodes));
