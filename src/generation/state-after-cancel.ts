/*
 * Works out the patch for a node whose run is cancelled. If its result addresses equal those from
 * before the run, the earlier fields come back; otherwise the new results stay and only the traces
 * of the run are cleared.
 */
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { restingStatus, stateWithoutRun } from '../document/results/state-without-run.ts';

const BEFORE_RUN = [
  'resultUrl',
  'resultUrls',
  'carouselIndex',
  'resultAspectRatio',
  'resultAspectRatios',
  'carouselSettings',
  'imageVariations',
  'providerGeneration',
  'resultGenerations',
  'generationInputs',
  'generationTextCount',
  'generationTextHashes',
  'errorMessage',
  'generationErrorDetails',
] as const;

/**
 * The order counts too, and two nodes without results are equal.
 */
export const hasSameResults = (a: WorkflowNode, b: WorkflowNode) =>
  resultUrlsOf(a).join() === resultUrlsOf(b).join();

/** Restores the state before the run, unless results have arrived. Those are paid for and stay. */
export const stateAfterCancel =
  (before?: WorkflowNode) =>
  (node: WorkflowNode): NodePatch =>
    before && hasSameResults(node, before) ? stateBefore(before) : stateWithoutRun(node);

function stateBefore(node: WorkflowNode): NodePatch {
  const isFinal = node.status === 'success' || node.status === 'error';
  // Fields that were undefined before are copied as undefined, which clears what the run set.
  return {
    ...Object.fromEntries(BEFORE_RUN.map((field) => [field, node[field]])),
    status: isFinal ? node.status : restingStatus(node),
    generationCancelable: undefined,
    generationJobId: undefined,
  };
}
