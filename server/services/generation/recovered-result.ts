/*
 * Turns the successful outcome of a recovery into files in the library and a completed job. The
 * delivery is counted first, then the media are downloaded, and then the job is either completed
 * or left open by throwing, in which case recovery.ts decides whether another try follows. Urls
 * saved by a partial try are noted in the job's metadata and handed to the next download as known.
 * The provider's metadata is built the same way for the job and for the descriptions of its files.
 */
import { Failure } from '../../../shared/failure.ts';
import type { GenerationStatusResponse } from '../../../shared/generation-answers.ts';
import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { GenerationTracker } from '../generationTracker.ts';
import type { BackendSettings } from '../providers/provider.ts';
import {
  createProviderGenerationMetadata,
  normalizeProviderGenerationMetadata,
} from '../providers/provider-generation.ts';
import { mediaOfTask } from '../providers/task-media.ts';
import type { RecoveryOutcome } from '../providerTaskRecovery.ts';
import { jobStartedAt } from './job-status.ts';
import { collectResults, describeMissing } from './result-files.ts';
import { noteSavedResults } from './saved-results.ts';
import { countDelivery, TRIES_FOR_MISSING } from './task-tries.ts';

/** Saves the results of a task that finished after its request had ended. */
export async function saveRecoveredProviderResult(
  { jobs, tracker }: { jobs: GenerationJobs; tracker: GenerationTracker },
  job: GenerationJob,
  recovery: RecoveryOutcome,
  settings: BackendSettings,
): Promise<GenerationStatusResponse> {
  const type = typeOf(job);
  const { jobId, workflowId, nodeId, model, providerTaskId, providerTaskKind } = job;
  const { provider, providerState } = recovery;
  const task = { providerTaskId, providerTaskKind };
  const identity = { generationJobId: jobId, workflowId, type, ...task };
  // Goes out with the 'saving' update before the download begins, so that the count is already
  // noted if the process dies during it.
  const metadata = countDelivery(job);
  tracker.updateGeneration(nodeId, {
    ...identity,
    phase: 'saving',
    label: `Saving ${type}`,
    detail: 'Writing recovered provider result to the local library',
    providerState: 'success',
    metadata,
  });

  const providerGeneration = describeGeneration(job, recovery);
  const collected = await collectRecoveredResults({ jobs, job, recovery, settings });
  const { urls: resultUrls } = collected;
  const loss = describeMissing({ type, label: provider }, collected);
  const missingResults = loss?.notice;
  // Trouble on this side doesn't use up a try: after 2 noted tries, a loss caused elsewhere makes
  // 3, while our own trouble leaves 2.
  const tries = (metadata.savedResults?.tries ?? 0) + (loss?.isOwnTrouble ? 0 : 1);
  // Throws if nothing arrived, or if the rest may still come and tries are left. Otherwise a
  // partial set is accepted: with three of four pictures and the tries used up, the job is
  // completed with three and a notice about the fourth.
  if (loss && (resultUrls.length === 0 || (loss.mayComeLater && tries < TRIES_FOR_MISSING))) {
    // Must be noted before the throw, since the next try reads these urls from savedResults and
    // goes on from this number of tries.
    const saved = noteSavedResults(metadata, resultUrls, missingResults, tries);
    tracker.updateGeneration(nodeId, { ...identity, providerGeneration, metadata: saved });
    throw loss.failure;
  }
  const result = {
    resultUrl: resultUrls[0],
    resultUrls,
    provider,
    model,
    ...task,
    providerGeneration,
    providerState,
    label: 'Generation recovered',
    detail: missingResults ?? 'Provider task finished after restart and result was saved',
  };
  // A job completed with a gap keeps awaitsLate if the missing results may still come, so that
  // they can be fetched although the job has succeeded.
  tracker.completeGeneration(nodeId, {
    ...identity,
    ...result,
    providerId: recovery.providerId,
    metadata: { ...metadata, missingResults, awaitsLate: loss?.mayComeLater },
  });
  return {
    status: 'success',
    type,
    phase: 'recovered',
    ...result,
    missingResults,
    createdAt: new Date().toISOString(),
    generationStartedAt: jobStartedAt(job),
  };
}

/**
 * Any type but 'image' counts as video, so the answer always fits one of the two download slots in
 * recovery.ts.
 */
export const typeOf = ({ type }: GenerationJob) =>
  type === 'image' ? ('image' as const) : ('video' as const);

/** Downloads the results of a finished task into the library. */
export function collectRecoveredResults({
  jobs,
  job,
  recovery,
  settings,
}: {
  jobs: GenerationJobs;
  job: GenerationJob;
  recovery: RecoveryOutcome;
  settings: BackendSettings;
}) {
  const { jobId, workflowId, nodeId, providerTaskId, providerTaskKind } = job;
  const type = typeOf(job);
  const media = mediaOfTask(type, recovery);
  // A success without media fails here, before anything is written.
  if (media.length === 0) {
    throw new Failure('Recovered provider task completed but returned no result media', {
      statusCode: 410,
    });
  }
  // Only the newest attempt may use the node's own file name.
  const isNewest = jobs.findLatestGenerationJob(nodeId, { workflowId })?.jobId === jobId;
  // An older attempt passes only its jobId for the name. The known urls join those on the job with
  // those noted by earlier partial tries.
  return collectResults({
    type,
    media,
    known: [...job.resultUrls, ...(job.metadata.savedResults?.resultUrls ?? [])],
    label: `${recovery.provider} recovery`,
    asList: media.length > 1,
    folder: type === 'image' ? settings.IMAGES_DIR : settings.VIDEOS_DIR,
    names: { nodeId: isNewest ? nodeId : undefined, jobId },
    description: {
      prompt: job.prompt ?? '',
      model: job.model ?? 'unknown',
      providerTaskId,
      providerTaskKind,
      providerGeneration: describeGeneration(job, recovery),
      ...describeCosts(recovery),
    },
  });
}

/**
 * Starts from what the job already holds and overwrites the ids with those of this task. If the
 * job has no model, the earlier modelId is used, then 'unknown'.
 */
function describeGeneration(job: GenerationJob, { providerId, draftId }: RecoveryOutcome) {
  const { model, providerTaskId, providerTaskKind } = job;
  const earlier = normalizeProviderGenerationMetadata(job.providerGeneration);
  // For this model the task id doubles as the interaction id and the result is marked as editable;
  // other models keep what was noted earlier.
  const isOmni = model === 'gemini-omni';
  return createProviderGenerationMetadata({
    ...earlier,
    providerId,
    modelId: model ?? earlier?.modelId ?? 'unknown',
    providerTaskId,
    providerTaskKind,
    interactionId: isOmni ? providerTaskId : earlier?.interactionId,
    statefulEditable: isOmni || earlier?.statefulEditable,
    draftId: draftId ?? earlier?.draftId,
  });
}

/** The provider's own details and the costs, under the provider's id. */
function describeCosts({ providerId, providerDetails, resultCosts, ...costs }: RecoveryOutcome) {
  // The outcome's cost wins over providerCost, and a cost of 0 is kept because only undefined
  // counts as absent. With providerCost 0.04 alone, the entry gets cost 0.04. Without either,
  // resultCosts are left out too.
  const cost = costs.cost ?? costs.providerCost;
  if (cost === undefined && !providerDetails) return undefined;
  return {
    [providerId]: {
      ...providerDetails,
      ...(cost !== undefined && { cost, ...(resultCosts && { resultCosts }) }),
    },
  };
}
