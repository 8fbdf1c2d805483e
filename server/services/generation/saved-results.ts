import type { GenerationJob } from '../../db/generation-jobs.ts';
import type { GenerationTracker } from '../generationTracker.ts';

/** The results of an unfinished job that are in the library already, while others are missing. */
interface SavedResults {
  resultUrls: string[];
  /** The reason why the others are missing. */
  missingResults?: string;
  /** How often the missing ones were fetched in vain since then. */
  tries: number;
}

type Metadata = GenerationJob['metadata'];

export const savedResultsOf = ({ savedResults }: Metadata = {}) =>
  savedResults as SavedResults | undefined;

/** The job's metadata with the results that were saved so far. */
export function noteSavedResults(
  metadata: Metadata | undefined,
  resultUrls: string[],
  missingResults: string | undefined,
  tries = 0,
): Metadata {
  const savedResults: SavedResults = { resultUrls, missingResults, tries };
  return resultUrls.length > 0 ? { ...metadata, savedResults } : { ...metadata };
}

/**
 * Ends a job that nothing more is expected of. Results that were already saved are kept: the job
 * then succeeds, and says what is missing.
 */
export function endJob(
  tracker: GenerationTracker,
  { jobId, workflowId, nodeId, metadata }: GenerationJob,
  { errorMessage, ...report }: { errorMessage: string; label?: string; providerState?: string },
) {
  const identity = { generationJobId: jobId, workflowId };
  const saved = savedResultsOf(metadata);
  if (!saved) {
    const words = { ...report, detail: errorMessage, errorMessage };
    return tracker.failGeneration(nodeId, { ...identity, ...words });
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
