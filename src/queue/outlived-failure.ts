import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { NO_WORDS, saysEnough } from '../generation/enough-words.ts';
import { promisesInputs } from './failed-inputs.ts';
import { findMissingInputs } from './queue-waits.ts';

/** Whether the words or the inputs are there by now for want of which the node could not be made. */
export function hasOutlivedFailure(node: WorkflowNode, nodes: NodeIndex) {
  if (node.errorMessage === NO_WORDS) return saysEnough(node, nodes);
  const needs = { dependencies: [] };
  return promisesInputs(node) && findMissingInputs(needs, node, nodes, new Map()).length === 0;
}
