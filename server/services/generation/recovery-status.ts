/*
 * Writes the state of a recovery into the tracker entry of the job's node and, for most states,
 * returns that entry as the answer to a status request. Updates leave the job open; only end
 * finishes it, and a task that stays pending too long is led there as well. recovery.ts chooses
 * the method from the outcome or the kind of error.
 */
import { countWithNoun } from '../../../shared/count.ts';
import { findRefusal } from '../../../shared/services/refusals.ts';
import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { GenerationTracker } from '../generationTracker.ts';
import type { RecoveryOutcome } from '../providerTaskRecovery.ts';
import { describeEntry } from './job-status.ts';
import { endJob } from './saved-results.ts';
import { notePending } from './task-tries.ts';

const PENDING_PHASES: Record<string, string> = {
  recovering: 'reconnecting',
  queued: 'provider_queued',
};

/**
 * Sent with each update, because parallel jobs of one node share its tracker entry.
 */
const identityOf = (job: GenerationJob) => ({
  generationJobId: job.jobId,
  workflowId: job.workflowId,
});

/** Notes the status of jobs that are being recovered, as the person reads it on the card. */
export function createRecoveryStatus(jobs: GenerationJobs, tracker: GenerationTracker) {
  /** Ends a job. What was saved of its results stays. */
  function end(jobId: string, errorMessage: string, outcome?: RecoveryOutcome) {
    const { label, providerState, errorCode, statusCode, providerError } = outcome ?? {};
    // Read again by id, so that the job is ended with what was stored last. The id must belong to
    // a stored job.
    const job = jobs.getGenerationJob(jobId)!;
    // The outcome's own code wins; only without one is a refusal looked for in the texts.
    const code = errorCode ?? findRefusal({ message: errorMessage, providerError })?.code;
    const failure = { code, statusCode };
    return describeEntry(endJob(tracker, job, { label, providerState, errorMessage, failure })!);
  }

  return {
    end,

    /** Notes how far the provider is. */
    follow(job: GenerationJob, { label, detail, providerState }: RecoveryOutcome) {
      // The state is trimmed and lowercased to match the keys: ' QUEUED ' gives 'provider_queued'.
      // A missing or unlisted state gives 'generating'.
      const phase = PENDING_PHASES[providerState?.trim().toLowerCase() ?? ''] ?? 'generating';
      const { metadata, isTooLong } = notePending(job);
      if (isTooLong) {
        return end(job.jobId, `${job.provider ?? 'The provider'} did not finish this in a day.`);
      }
      const words = { phase, label, detail, providerState, metadata };
      return describeEntry(tracker.updateGeneration(job.nodeId, { ...identityOf(job), ...words })!);
    },

    // The job stays open, so that its task can be asked for again once access is there.
    tellMissingAccess(job: GenerationJob) {
      const provider = job.provider ?? 'the provider';
      tracker.updateGeneration(job.nodeId, {
        ...identityOf(job),
        phase: 'reconnecting',
        label: `Waiting for access to ${provider}`,
        detail: `${provider} has this order. Connect ${provider} in API Providers to get its result.`,
      });
    },

    /** Tells that the provider is done, but that its result could not be fetched yet. */
    tellUndelivered(job: GenerationJob, reason: string, { providerState }: RecoveryOutcome) {
      const saved = job.metadata.savedResults;
      // Resets deliveries, since this try ended with an error and not with a crash. The job passed
      // in must be freshly read, or its old metadata would replace the savedResults noted by the
      // failed try.
      tracker.updateGeneration(job.nodeId, {
        ...identityOf(job),
        phase: 'recovery_attachment_failed',
        label: saved
          ? `${countWithNoun(saved.resultUrls.length, 'picture is', 'pictures are')} here, fetching the rest`
          : 'Provider result awaiting attachment',
        detail: reason,
        providerState: providerState ?? 'success',
        metadata: { ...job.metadata, deliveries: 0 },
      });
    },

    tellReconnecting(job: GenerationJob) {
      const entry = tracker.updateGeneration(job.nodeId, {
        ...identityOf(job),
        phase: 'reconnecting',
        label: 'Reconnecting to provider',
        detail: 'Connection was interrupted; recovering the original provider task',
        providerState: 'recovering',
      });
      return entry && describeEntry(entry);
    },
  };
}
