import type { GenerationFailure } from '../../../shared/generation-answers.ts';
import type { JobMetadata, SavedResults } from '../../db/generation-job.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import type { GenerationTracker } from '../generationTracker.ts';

/** The job's metadata with the results that were saved so far. */
export function noteSavedResults(
  metadata: JobMetadata | undefined,
  resultUrls: string[],
  missingResults: string | undefined,
  tries = 0,
): JobMetadata {
  const savedResults: SavedResults = { resultUrls, missingResults, tries };
  return resultUrls.length > 0 ? { ...metadata, savedResults } : { ...metadata };
}

interface End {
  errorMessage: string;
  failure?: GenerationFailure;
  label?: string;
  providerState?: string;
}

/**
 * Ends a job that nothing more is expected of. Results that were already saved are kept: the job
 * then succeeds, and says what is missing.
 */
export function endJob(
  tracker: GenerationTracker,
  { jobId, workflowId, nodeId, metadata }: GenerationJob,
  { errorMessage, failure, ...report }: End,
) {
  const identity = { generationJobId: jobId, workflowId };
  const saved = metadata.savedResults;
  if (!saved) {
    const words = { ...report, detail: errorMessage, errorMessage };
    const details = failure && { metadata: { ...metadata, failure } };
    return tracker.failGeneration(nodeId, { ...identity, ...words, ...details });
  }
  const { resultUrls, missingResults } = saved;
  return tracker.completeGeneration(nodeId, {
    ...identity,
    resultUrl: resultUrls[0],
    resultUrls,
    detail: missingResults,
    metadata: { ...metadata, missingResults },
  });
}
