import { Failure } from '../../../shared/failure.ts';
import { describeDiskWait } from '../../../shared/services/disk-wait.ts';
import type { GeneratedResult, GenerationProvider } from '../providers/provider.ts';
import { createProviderGenerationMetadata } from '../providers/provider-generation.ts';
import type { NodeRun } from './node-run.ts';
import type { GenerationParts } from './parts.ts';
import { type CollectedResults, collectResults, describeMissing } from './result-files.ts';
import { noteSavedResults } from './saved-results.ts';
import { setTrackedStatus } from './tracked-run.ts';

interface FinishedRun {
  provider: GenerationProvider;
  result: GeneratedResult;
  /** Fields for the descriptions of the results, besides prompt, model and task. */
  description?: Record<string, unknown>;
}

/** Saves the results of a run in the library, completes its job and returns the answer to the request. */
export async function saveRunResults(
  parts: GenerationParts,
  run: NodeRun,
  { provider, result, description }: FinishedRun,
) {
  const { generationJobId, metadata } = run.identity;
  const { media, providerTaskId, providerTaskKind, providerCost, providerDetails } = result;
  const task = { providerTaskId, providerTaskKind };
  const providerGeneration = result.providerGeneration ?? describeVideoGeneration(run, task);
  const ownDetails = providerDetails && { [provider.id]: providerDetails };
  const canComeAgain = parts.recovery.canFetchResultsAgain(generationJobId);

  const collected = await collectRunResults(parts, run, {
    media,
    label: provider.label,
    canComeAgain,
    task,
    description: { ...description, ...task, ...ownDetails, providerGeneration },
  });
  const { urls } = collected;
  const loss = describeMissing({ type: run.identity.type, label: provider.label }, collected);
  const missingResults = loss?.notice;
  // Recovery fetches the missing results that may still be available, and leaves the saved ones
  // as they are.
  if (loss && (urls.length === 0 || (loss.mayComeLater && canComeAgain))) {
    const saved = noteSavedResults(metadata, urls, missingResults);
    setTrackedStatus(parts, run, { providerGeneration, metadata: saved });
    throw loss.failure;
  }

  const details = { ...task, providerGeneration };
  if (run.isTracked) {
    parts.tracker.completeGeneration(run.nodeId, {
      ...run.identity,
      ...details,
      resultUrl: urls[0],
      resultUrls: urls,
      label: 'Generation complete',
      detail: missingResults ?? `${run.typeName} saved to library`,
      metadata: { ...metadata, ...ownDetails, missingResults },
    });
  }
  return {
    resultUrl: urls[0],
    ...(Array.isArray(media) && { resultUrls: urls }),
    ...details,
    providerCost,
    missingResults,
  };
}

type Task = Pick<GeneratedResult, 'providerTaskId' | 'providerTaskKind'>;

/** The details of a video for which the provider's adapter returned none. */
const describeVideoGeneration = ({ identity, providerId, modelId, model }: NodeRun, task: Task) =>
  identity.type === 'video'
    ? createProviderGenerationMetadata({
        providerId,
        modelId: modelId || model,
        ...task,
        statefulEditable: false,
      })
    : undefined;

interface RunMedia extends Pick<GeneratedResult, 'media'> {
  /** The provider's name. */
  label: string;
  task: Task;
  description: Record<string, unknown>;
  /** Whether recovery could fetch the results again. */
  canComeAgain: boolean;
}

/** Downloads the results into the library. They wait for a full disk if they couldn't be fetched again. */
function collectRunResults(
  parts: GenerationParts,
  run: NodeRun,
  { media, label, task, description, canComeAgain }: RunMedia,
): Promise<CollectedResults> {
  const { identity, settings, nodeId, model } = run;
  const { type, prompt, generationJobId: jobId } = identity;
  const results = Array.isArray(media) ? media : [media];
  if (results.length === 0) throw new Failure(`${label} completed without an ${type} result.`);
  const phase = 'saving';
  const detail = `Writing ${type} to library`;
  setTrackedStatus(parts, run, { phase, label: 'Saving result', detail, ...task });
  return collectResults({
    type,
    media: results,
    asList: Array.isArray(media),
    label,
    folder: type === 'video' ? settings.VIDEOS_DIR : settings.IMAGES_DIR,
    names: { nodeId, jobId },
    description: { prompt, model, ...description },
    ...(!canComeAgain && {
      onHold: (reason) => setTrackedStatus(parts, run, describeDiskWait(reason)),
    }),
  });
}
