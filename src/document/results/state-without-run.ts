import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { resultUrlsOf } from './image-results.ts';
import { withoutVariations } from './shown-picture.ts';

/** How a node looks that is not being made. */
export const restingStatus = (node: WorkflowNode) =>
  resultUrlsOf(node).length > 0 ? 'success' : 'idle';

/** The state of a node that nobody makes anything for any more. */
export const stateWithoutRun = (node: WorkflowNode): NodePatch => ({
  status: restingStatus(node),
  generationCancelable: undefined,
  generationJobId: undefined,
  errorMessage: undefined,
  ...withoutVariations(node),
});
