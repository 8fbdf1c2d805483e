import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { hasResult } from './image-results.ts';

/** The state of a node that nobody makes anything for any more. */
export const stateWithoutRun = (node: WorkflowNode): NodePatch => ({
  status: hasResult(node) ? 'success' : 'idle',
  generationCancelable: undefined,
  errorMessage: undefined,
  imageVariations: undefined,
});
