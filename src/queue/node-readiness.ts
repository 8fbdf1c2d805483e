import { isNodeAtWork, type NodePatch, type WorkflowNode } from '../../shared/workflow-node.ts';
import { findPicture } from '../document/inputs/connected-inputs.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { getNodeDisplayUrl } from '../document/results/shown-picture.ts';
import { restingStatus } from '../document/results/state-without-run.ts';

/** Whether the node has something for its children, whatever became of its last run. */
export const hasOutput = (node: WorkflowNode) => Boolean(getNodeDisplayUrl(node));

/** How a node looks that is no longer waited for. */
export const settle = (node: WorkflowNode): NodePatch => ({
  status: restingStatus(node),
});

/** The node whose result the child gets from this parent, which may only pass a picture on. */
export const findMaker = (parent: WorkflowNode, child: WorkflowNode, nodes: NodeIndex) =>
  (child.type === 'Image' && findPicture(parent, nodes)) || parent;

export function passesInputOn(node: WorkflowNode, nodes: NodeIndex) {
  const source = findPicture(node, nodes);
  return source !== undefined && !isNodeAtWork(source);
}
