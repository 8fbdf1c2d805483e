import { Failure } from '../../shared/failure.ts';
import type { GenerationStatus } from '../../shared/generation-answers.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { addImageResults, imageSettingsOf, resultUrlsOf } from './image-results.ts';
import { dedupeMediaUrls, freshMediaUrl, mediaUrlKey } from './media-url.ts';
import { describeFailure } from './node-failure.ts';
import { stateWithoutRun } from './state-without-run.ts';
import { addVideoResults, videoSettingsOf } from './video-results.ts';

/**
 * What the backend's word on a node's generation changes in a node that no run of this window looks
 * after. Word of a run that had ended before is no news: a node that was edited, cancelled or made
 * anew since keeps what it shows.
 */
export function recoverGeneration(
  node: WorkflowNode,
  answer: GenerationStatus,
): NodePatch | undefined {
  const isLoading = node.status === 'loading';
  if (!isLoading && (node.isEditedAsset || node.isUploadedAsset)) return undefined;
  const since = isLoading ? (node.generationStartTime ?? 0) : settledAt(node);
  if (answer.status === 'none' || !(startOf(answer) >= since)) {
    return isLoading ? stateWithoutRun(node) : undefined;
  }
  switch (answer.status) {
    case 'pending':
      return isLoading
        ? undefined
        : { status: 'loading', generationCancelable: false, generationStartTime: startOf(answer) };
    case 'error':
      return {
        generationCancelable: undefined,
        generationStartTime: undefined,
        imageVariations: undefined,
        ...describeFailure(node, new Failure(answer.errorMessage || answer.detail || ''), {
          instanceId: node.id,
          failedAt: answer.updatedAt,
          provider: answer.provider,
          model: answer.model,
        }),
      };
    case 'success':
      return addRecovered(node, answer, since);
  }
}

export const startOf = ({ generationStartedAt, createdAt, updatedAt }: GenerationStatus) =>
  Date.parse(generationStartedAt ?? createdAt ?? updatedAt ?? '');

const settledAt = ({ generationSettledAt, providerGeneration }: WorkflowNode) =>
  generationSettledAt ?? (Date.parse(providerGeneration?.generatedAt ?? '') || 0);

function addRecovered(node: WorkflowNode, answer: GenerationStatus, since: number): NodePatch {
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
    imageVariations: undefined,
    ...(found.length > 0 && {
      ...addResults(node, found.map(freshMediaUrl)),
      providerGeneration: answer.providerGeneration,
      generationRecoveryLabel: 'Recovered result',
    }),
  };
}

const addResults = (node: WorkflowNode, urls: readonly string[]): NodePatch =>
  node.type === 'Video'
    ? { ...addVideoResults(node, urls), lastVideoGenerationSettings: videoSettingsOf(node) }
    : addImageResults(node, urls, imageSettingsOf(node));
