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
import { describeMissingPictures } from './image-outcome.ts';
import { describeFailure } from './node-failure.ts';

/** The error of an order that the backend doesn't know. It records every order before sending it. */
const NOT_ORDERED = new Failure(
  'Morlavex was interrupted before it sent this order, so nothing was charged. Generate it again.',
);

/** The id of the order whose result the node still lacks, because it is running or has failed. */
export function awaitedJobOf({ status, generationJobId, generationErrorDetails }: WorkflowNode) {
  const failedJobId = status === 'error' ? generationErrorDetails?.jobId : undefined;
  return generationJobId ?? (typeof failedJobId === 'string' ? failedJobId : undefined);
}

/**
 * The change to a node after the backend has answered how its generation stands, for nodes that no
 * run of this window updates. With a job id, the answer is about that order. Without one, it is
 * about the node's latest generation, and is ignored if the node was edited, cancelled or generated
 * again since.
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
            ...withoutVariations(node),
            status: 'loading',
            generationCancelable: false,
            generationJobId: awaitedJobId,
            generationStartTime: generationStartMs(answer) || node.generationStartTime,
          };
    case 'error':
      // The node already shows this error.
      if (node.status === 'error' && awaitedJobId !== undefined) return undefined;
      if (answer.errorMessage === GENERATION_CANCELLED) return stateWithoutRun(node);
      return {
        generationCancelable: undefined,
        generationStartTime: undefined,
        ...withoutVariations(node),
        ...describeFailure(
          node,
          new Failure(answer.errorMessage || answer.detail || '', answer.failure),
          {
            instanceId: node.id,
            jobId: awaitedJobId,
            failedAt: answer.updatedAt,
            provider: answer.provider,
            model: answer.model,
          },
        ),
      };
    case 'success': {
      if (awaitedJobId === undefined) return mergeRecoveredResult(node, answer, since);
      const patch = mergeRecoveredResult(node, answer, 0);
      return { ...patch, ...showOrdered({ ...node, ...patch }, answer) };
    }
  }
}

/**
 * Shows a picture of the order that a card has waited for, unless it does already. All of them may have arrived
 * while the card still showed an earlier one.
 */
function showOrdered(node: WorkflowNode, answer: GenerationStatusResponse): NodePatch {
  if (node.type === 'Video') return {};
  const ordered = new Set(urlsIn(answer).map(mediaUrlKey));
  const isOrdered = (url = '') => ordered.has(mediaUrlKey(url));
  const results = resultUrlsOf(node);
  const first = results.findIndex((url) => isOrdered(url));
  const isShown = isOrdered(results[node.carouselIndex ?? 0]);
  return first < 0 || isShown ? {} : { carouselIndex: first };
}

const urlsIn = ({ resultUrl, resultUrls = [] }: GenerationStatusResponse) =>
  dedupeMediaUrls([resultUrl, ...resultUrls]);

/** When the node's last generation ended, in milliseconds since the epoch. */
export const settledAt = ({ generationSettledAt, providerGeneration }: WorkflowNode) =>
  generationSettledAt ?? (Date.parse(providerGeneration?.generatedAt ?? '') || 0);

function mergeRecoveredResult(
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
  const found = urlsIn(answer).filter((url) => !earlier.has(url) && !known.has(mediaUrlKey(url)));
  return {
    ...stateWithoutRun(node),
    status: 'success',
    generationErrorDetails: undefined,
    ...(answer.missingResults && describeMissingPictures(answer.missingResults)),
    ...(found.length > 0 && {
      ...addResults(node, found.map(freshMediaUrl)),
      ...addGenerations(node, [answer]),
      generationRecoveryLabel: isAwaitedHere(node) ? undefined : 'Recovered result',
    }),
  };
}

/** Whether the person has watched the card load since they pressed Generate, so that its result is no surprise. */
const isAwaitedHere = ({ status, generationStartTime = 0 }: WorkflowNode) =>
  status === 'loading' && generationStartTime >= performance.timeOrigin;

/** Adds the results that had arrived before the order was cancelled. */
export const addKeptResults = (node: WorkflowNode, answer: GenerationStatusResponse): NodePatch =>
  mergeRecoveredResult(node, answer, 0);

/** Adds the results of a cancelled order that arrived after all, with the prompt of that order. */
export const addLateResult = (
  node: WorkflowNode,
  answer: GenerationStatusResponse,
  prompt: string,
): NodePatch => ({
  ...mergeRecoveredResult({ ...node, prompt }, { ...answer, missingResults: undefined }, 0),
  isUploadedAsset: false,
});

const addResults = (node: WorkflowNode, urls: readonly string[]): NodePatch =>
  node.type === 'Video'
    ? addVideoResults(node, urls, videoSettingsOf(node))
    : addImageResults(node, urls, imageSettingsOf(node));

/** Restores the error of a node from its details. A saved project doesn't contain the error itself. */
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
