import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { refuseOrder } from '../document/changes/node-order.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { NO_WORDS, saysEnough } from '../generation/enough-words.ts';
import { promisesInputs } from './failed-inputs.ts';
import { findMissingInputs } from './queue-waits.ts';

/** Whether the words, the inputs or the key are there by now for want of which the node was not made. */
export function hasOutlivedFailure(
  node: WorkflowNode,
  nodes: NodeIndex,
  activeModelIds: ReadonlySet<string>,
) {
  if (node.errorMessage === NO_WORDS) return saysEnough(node, nodes);
  if (node.generationErrorDetails?.remedy) return !refuseOrder(node, nodes, activeModelIds);
  const needs = { dependencies: [] };
  return promisesInputs(node) && findMissingInputs(needs, node, nodes, new Map()).length === 0;
}
