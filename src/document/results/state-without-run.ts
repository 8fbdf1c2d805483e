import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { resultUrlsOf } from './image-results.ts';
import { withoutVariations } from './shown-picture.ts';

/** The status of a node that is not being generated. */
export const restingStatus = (node: WorkflowNode) =>
  resultUrlsOf(node).length > 0 ? 'success' : 'idle';

/** The changes for a node whose generation was given up. */
export const stateWithoutRun = (node: WorkflowNode): NodePatch => ({
  status: restingStatus(node),
  generationCancelable: undefined,
  generationJobId: undefined,
  errorMessage: undefined,
  ...withoutVariations(node),
});
