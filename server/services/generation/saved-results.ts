import type { GenerationFailure } from '../../../shared/generation-answers.ts';
import type { JobMetadata, SavedResults } from '../../db/generation-job.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import type { GenerationTracker } from '../generationTracker.ts';
import { withoutHope } from './result-files.ts';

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
  /** Whether the missing results may still come, since only the person has stopped waiting. */
  isGivenUp?: boolean;
}

/**
 * Ends a job that nothing more is expected of. Results that were already saved are kept: the job
 * then succeeds, and says what is missing.
 */
export function endJob(
  tracker: GenerationTracker,
  { jobId, workflowId, nodeId, metadata }: GenerationJob,
  { errorMessage, failure, isGivenUp = false, ...report }: End,
) {
  const identity = { generationJobId: jobId, workflowId };
  const saved = metadata.savedResults;
  if (!saved) {
    const words = { ...report, detail: errorMessage, errorMessage };
    const details = failure && { metadata: { ...metadata, failure } };
    return tracker.failGeneration(nodeId, { ...identity, ...words, ...details });
  }
  const { resultUrls } = saved;
  const missingResults = isGivenUp ? saved.missingResults : withoutHope(saved.missingResults);
  return tracker.completeGeneration(nodeId, {
    ...identity,
    resultUrl: resultUrls[0],
    resultUrls,
    detail: missingResults,
    metadata: { ...metadata, missingResults, awaitsLate: isGivenUp },
  });
}
