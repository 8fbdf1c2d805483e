import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { restingStatus } from '../../document/results/state-without-run.ts';
import { canvas } from '../../document/store.ts';

/** The changes that clear a node's error and bring back the status that it had before. */
export const withoutFailure = (node: WorkflowNode): NodePatch => ({
  status: node.status === 'error' ? restingStatus(node) : node.status,
  errorMessage: undefined,
  generationErrorDetails: undefined,
});

export const dismissError = (id: string) =>
  canvas.edit({ kind: 'patch', id, patch: withoutFailure });

/** Clears the node's error unless it has changed since: this one has resolved itself. */
export const clearOutlivedFailure = (id: string, errorMessage: string) =>
  canvas.changeWithoutUndo({ kind: 'patch', id, patch: withoutFailure, where: { errorMessage } });
