import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { refuseOrder } from '../document/changes/node-order.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { hasRequiredPrompt, MISSING_PROMPT } from '../generation/required-prompt.ts';
import { offersToMakeInputs } from './failed-inputs.ts';
import { findMissingInputs } from './queue-waits.ts';

/** Whether the node failed because a prompt, an input or a key was missing that it has now. */
export function isFailureResolved(
  node: WorkflowNode,
  nodes: NodeIndex,
  activeModelIds: ReadonlySet<string>,
) {
  if (node.errorMessage === MISSING_PROMPT.message) return hasRequiredPrompt(node, nodes);
  if (node.generationErrorDetails?.remedy) return !refuseOrder(node, nodes, activeModelIds);
  const needs = { dependencies: [] };
  // A failed input may show an earlier picture, but the node was to get a new one.
  const hasFailedInput = node.parentIds.some((id) => nodes.get(id)?.status === 'error');
  const isMissing = hasFailedInput || findMissingInputs(needs, node, nodes, new Map()).length > 0;
  return offersToMakeInputs(node) && !isMissing;
}
