import type { GenerationResult } from '../../shared/generation-answers.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { addImageResults, imageSettingsOf } from '../document/results/image-results.ts';
import { addGenerations } from '../document/results/result-generations.ts';
import type { NodeRun } from './node-run.ts';

/** Adds the new pictures of a run to the node. */
export const addPictures = (
  run: NodeRun,
  latest: WorkflowNode,
  urls: readonly string[],
  answers: readonly GenerationResult[],
): NodePatch => ({
  ...addImageResults(latest, urls, imageSettingsOf(run.node)),
  ...addGenerations(latest, answers),
  isUploadedAsset: false,
  isEditedAsset: false,
});

/**
 * The error of a node when some of its pictures are missing. The backend gives the reason as a
 * sentence.
 */
export const describeMissingPictures = (reason: string): NodePatch => ({
  errorMessage: 'Some pictures are missing',
  generationErrorDetails: { action: reason },
});

/** The error of a node when some variations failed. The details contain the first failure. */
export const describeFailedVariations = ({
  errorMessage,
  generationErrorDetails,
}: NodePatch = {}): NodePatch => ({
  errorMessage: 'Some variations failed',
  generationErrorDetails: errorMessage
    ? { ...generationErrorDetails, providerMessage: errorMessage }
    : undefined,
});
