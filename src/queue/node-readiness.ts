import { isNodeAtWork, type NodePatch, type WorkflowNode } from '../../shared/workflow-node.ts';
import { findPicture } from '../document/inputs/connected-inputs.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { getNodeDisplayUrl } from '../document/results/shown-picture.ts';
import { restingStatus } from '../document/results/state-without-run.ts';

/** Whether the node has a result that its children can use, even if its last run failed. */
export const hasOutput = (node: WorkflowNode) => Boolean(getNodeDisplayUrl(node));

/** The change that takes a node out of the queue: "success" if it has a result, else "idle". */
export const restingPatch = (node: WorkflowNode): NodePatch => ({
  status: restingStatus(node),
});

/**
 * The node that generates what the child gets from its parent: the parent, or one whose picture it
 * passes on.
 */
export const findProducer = (parent: WorkflowNode, child: WorkflowNode, nodes: NodeIndex) =>
  (child.type === 'Image' && findPicture(parent, nodes)) || parent;

/** Whether the node passes on the finished picture of another node. */
export function passesInputOn(node: WorkflowNode, nodes: NodeIndex) {
  const source = findPicture(node, nodes);
  return source !== undefined && !isNodeAtWork(source);
}
