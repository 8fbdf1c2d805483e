import { Failure } from '../../shared/failure.ts';
import {
  GENERATION_CANCELLED,
  type GenerationStatusResponse,
  generationStartMs,
} from '../../shared/generation-answers.ts';
import { ORDER_FORGOTTEN } from '../../shared/services/paid-request.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { trimKindOf } from '../document/inputs/trim-source.ts';
import {
  addImageResults,
  imageSettingsOf,
  resultUrlsOf,
} from '../document/results/image-results.ts';
import { dedupeMediaUrls, freshMediaUrl, mediaUrlKey } from '../document/results/media-key.ts';
import { addGenerations } from '../document/results/result-generations.ts';
import { withoutVariations } from '../document/results/shown-picture.ts';
import { stateWithoutRun } from '../document/results/state-without-run.ts';
import { addVideoResults, videoSettingsOf } from '../document/results/video-results.ts';
import { describeMissing } from './image-outcome.ts';
import { describeFailure } from './node-failure.ts';

/** Each order is noted before it is sent. */
const NOT_ORDERED = new Failure(
  'Morlavex was interrupted before it sent this order, so nothing was charged. Generate it again.',
);

/** The order whose end the node has not seen, or has seen fail: its own result would still be news. */
export function awaitedJobOf({ status, generationJobId, generationErrorDetails }: WorkflowNode) {
  const failedJobId = status === 'error' ? generationErrorDetails?.jobId : undefined;
  return generationJobId ?? (typeof failedJobId === 'string' ? failedJobId : undefined);
}

/**
 * What the backend's word on a node's generation changes in a node that no run of this window looks
 * after. Asked for the node's own order, the backend speaks of nothing else. Without one it tells of
 * the latest, and word of a run that had ended before is no news: a node that was edited, cancelled or
 * made anew since keeps what it shows.
 */
export function recoverGeneration(
  node: WorkflowNode,
  answer: GenerationStatusResponse,
  awaitedJobId?: string,
  wasSent = false,
): NodePatch | undefined {
  const isLoading = node.status === 'loading';
  if (!isLoading && (node.isEditedAsset || node.isUploadedAsset)) return undefined;
  const since = isLoading ? (node.generationStartTime ?? 0) : settledAt(node);
  const isOrder = trimKindOf(node) === undefined;
  if (isLoading && isOrder && awaitedJobId !== undefined && answer.status === 'none') {
    const run = { instanceId: node.id };
    return {
      ...stateWithoutRun(node),
      ...(wasSent
        ? describeFailure(node, new Failure(ORDER_FORGOTTEN), { ...run, jobId: awaitedJobId })
        : describeFailure(node, NOT_ORDERED, run)),
    };
  }
  const isNews = awaitedJobId !== undefined || generationStartMs(answer) >= since;
  if (answer.status === 'none' || !isNews) return isLoading ? stateWithoutRun(node) : undefined;
  switch (answer.status) {
    case 'pending':
      return isLoading
        ? undefined
        : {
            status: 'loading',
            generationCancelable: false,
            generationJobId: awaitedJobId,
            generationStartTime: generationStartMs(answer) || node.generationStartTime,
          };
    case 'error':
      // It says so already.
      if (node.status === 'error' && awaitedJobId !== undefined) return undefined;
      if (answer.errorMessage === GENERATION_CANCELLED) return stateWithoutRun(node);
      return {
        generationCancelable: undefined,
        generationStartTime: undefined,
        ...withoutVariations(node),
        ...describeFailure(node, new Failure(answer.errorMessage || answer.detail || ''), {
          instanceId: node.id,
          jobId: awaitedJobId,
          failedAt: answer.updatedAt,
          provider: answer.provider,
          model: answer.model,
        }),
      };
    case 'success':
      return addRecovered(node, answer, awaitedJobId === undefined ? since : 0);
  }
}

const settledAt = ({ generationSettledAt, providerGeneration }: WorkflowNode) =>
  generationSettledAt ?? (Date.parse(providerGeneration?.generatedAt ?? '') || 0);

function addRecovered(
  node: WorkflowNode,
  answer: GenerationStatusResponse,
  since: number,
): NodePatch {
  const known = new Set(resultUrlsOf(node).map(mediaUrlKey));
  const earlier = new Set(
    (answer.history ?? [])
      .filter(({ generationStartedAt }) => Date.parse(generationStartedAt ?? '') < since)
      .flatMap(({ resultUrls }) => resultUrls ?? []),
  );
  const found = dedupeMediaUrls([answer.resultUrl, ...(answer.resultUrls ?? [])]).filter(
    (url) => !earlier.has(url) && !known.has(mediaUrlKey(url)),
  );
  return {
    ...stateWithoutRun(node),
    status: 'success',
    generationErrorDetails: undefined,
    ...(answer.missingResults && describeMissing(answer.missingResults)),
    ...(found.length > 0 && {
      ...addResults(node, found.map(freshMediaUrl)),
      ...addGenerations(node, [answer]),
      generationRecoveryLabel: 'Recovered result',
    }),
  };
}

/** The results that an order already had when it was given up, and what is missing. */
export const addKeptResults = (node: WorkflowNode, answer: GenerationStatusResponse): NodePatch =>
  addRecovered(node, answer, 0);

/** What came of an order after it was given up, beside what the node has; made from its own words. */
export const addLateResult = (
  node: WorkflowNode,
  answer: GenerationStatusResponse,
  prompt: string,
): NodePatch => ({
  ...addRecovered({ ...node, prompt }, { ...answer, missingResults: undefined }, 0),
  isUploadedAsset: false,
});

const addResults = (node: WorkflowNode, urls: readonly string[]): NodePatch =>
  node.type === 'Video'
    ? addVideoResults(node, urls, videoSettingsOf(node))
    : addImageResults(node, urls, imageSettingsOf(node));

/** A stored project holds no failure, only its details: the card says again why there is no result. */
export const restoreFailure = ({
  status,
  errorMessage,
  generationErrorDetails,
}: WorkflowNode): NodePatch | undefined => {
  const message = generationErrorDetails?.message;
  const isMissing = status === 'idle' || (status === 'success' && !errorMessage);
  return isMissing && typeof message === 'string'
    ? { status: 'error', errorMessage: message }
    : undefined;
};
