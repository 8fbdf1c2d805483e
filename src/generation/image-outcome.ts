import type { GenerationResult } from '../../shared/generation-answers.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { addImageResults, imageSettingsOf } from '../document/results/image-results.ts';
import { addGenerations } from '../document/results/result-generations.ts';
import type { Run } from './run.ts';

/** The node with the pictures that its run has made. */
export const addPictures = (
  run: Run,
  latest: WorkflowNode,
  urls: readonly string[],
  answers: readonly GenerationResult[],
): NodePatch => ({
  ...addImageResults(latest, urls, imageSettingsOf(run.node)),
  ...addGenerations(latest, answers),
  isUploadedAsset: false,
});

/** The other pictures are there; the reason is a whole sentence of the backend. */
export const describeMissing = (reason: string): NodePatch => ({
  errorMessage: 'Some pictures are missing',
  generationErrorDetails: { action: reason },
});

/** The pictures are there; why the others are not stands in the details. */
export const describeLosses = ({
  errorMessage,
  generationErrorDetails,
}: NodePatch = {}): NodePatch => ({
  errorMessage: 'Some variations failed',
  generationErrorDetails: errorMessage
    ? { ...generationErrorDetails, providerMessage: errorMessage }
    : undefined,
});
