import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { restingStatus } from '../../document/results/state-without-run.ts';
import { canvas } from '../../document/store.ts';

/** The node as it was before it was asked to generate. */
export const withoutFailure = (node: WorkflowNode): NodePatch => ({
  status: node.status === 'error' ? restingStatus(node) : node.status,
  errorMessage: undefined,
  generationErrorDetails: undefined,
});

/** Puts a failure away. */
export const dismissError = (id: string) =>
  canvas.edit({ kind: 'patch', id, patch: withoutFailure });

/** The same for one that is over by itself. */
export const endFailure = (id: string, errorMessage: string) =>
  canvas.amend({ kind: 'patch', id, patch: withoutFailure, where: { errorMessage } });
