import { messageOf } from '../../../shared/failure.ts';
import type { GenerationStatusResponse } from '../../../shared/generation-answers.ts';
import { hasTaskEnded } from '../../../shared/services/follow-task.ts';
import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { GenerationTracker } from '../generationTracker.ts';
import { createKeyRemover } from '../providers/failures.ts';
import type { GenerationProvider, GenerationSettings } from '../providers/provider.ts';
import {
  createProviderTaskRecovery,
  providerIdOf,
  type RecoveryOutcome,
} from '../providerTaskRecovery.ts';
import type { ActiveGenerations } from './active-generations.ts';
import { describeEntry, describeJob, isUnfinishedJob } from './job-status.ts';
import { saveRecoveredProviderResult } from './recovered-result.ts';

export type GenerationRecovery = ReturnType<typeof createGenerationRecovery>;

/** Finishes jobs whose requests ended before the provider was done. */
export function createGenerationRecovery({
  jobs,
  tracker,
  active,
  providers,
}: {
  jobs: GenerationJobs;
  tracker: GenerationTracker;
  active: ActiveGenerations;
  providers: readonly GenerationProvider[];
}) {
  const { canRecoverProviderTask, resumesBrokenRequest, recoverProviderTask, cancelProviderTask } =
    createProviderTaskRecovery(providers);
  const activeProviderRecoveries = new Map<string, Promise<GenerationStatusResponse>>();

  /** Recovers a task. Simultaneous calls for the same task share one request and one download. */
  function recoverProviderTaskOnce(job: GenerationJob, settings: GenerationSettings) {
    const key = `${providerIdOf(job)}:${job.providerTaskId}`;
    const running = activeProviderRecoveries.get(key);
    if (running) return running;
    const recovery = recover(job.jobId, settings).finally(() =>
      activeProviderRecoveries.delete(key),
    );
    activeProviderRecoveries.set(key, recovery);
    return recovery;
  }

  async function recover(
    jobId: string,
    settings: GenerationSettings,
  ): Promise<GenerationStatusResponse> {
    // Read the job again: the caller's copy may be old, and the job may have ended meanwhile.
    const job = jobs.getGenerationJob(jobId)!;
    if (!isUnfinishedJob(job)) return describeJob(job);
    const keys = createKeyRemover(settings);
    const outcome = await recoverProviderTask(job, settings);
    if (outcome.status === 'error') {
      const reason = outcome.errorMessage || 'Provider task failed after recovery polling';
      return end(job, outcome, keys.fromText(reason));
    }
    if (outcome.status === 'pending') return follow(job, outcome);
    try {
      return await saveRecoveredProviderResult({ jobs, tracker }, job, outcome, settings);
    } catch (error) {
      const reason = keys.fromText(messageOf(error));
      if (hasTaskEnded(error)) return end(job, outcome, reason);
      tracker.updateGeneration(job.nodeId, {
        ...identityOf(job),
        phase: 'recovery_attachment_failed',
        label: 'Provider result awaiting attachment',
        detail: reason,
        providerState: outcome.providerState ?? 'success',
        metadata: { ...job.metadata, deliveries: 0 },
      });
      throw error;
    }
  }

  function end(job: GenerationJob, { label, providerState }: RecoveryOutcome, reason: string) {
    const words = { label, providerState, detail: reason, errorMessage: reason };
    return describeEntry(tracker.failGeneration(job.nodeId, { ...identityOf(job), ...words })!);
  }

  function follow(job: GenerationJob, { label, detail, providerState }: RecoveryOutcome) {
    const phase = PENDING_PHASES[providerState?.trim().toLowerCase() ?? ''] ?? 'generating';
    const words = { phase, label, detail, providerState };
    return describeEntry(tracker.updateGeneration(job.nodeId, { ...identityOf(job), ...words })!);
  }

  /**
   * The current status of a job. Asks the provider, unless an open request of this process is
   * already doing so.
   */
  async function reconcileRecoverableGenerationJob(
    job: GenerationJob,
    settings: GenerationSettings,
  ) {
    if (!active.hasOpenRequest(job)) return recoverProviderTaskOnce(job, settings);
    const live = tracker.getGeneration(job.nodeId, job.workflowId);
    // Parallel requests of one node share its live entry, which may belong to another job.
    return live?.generationJobId === job.jobId ? describeEntry(live) : describeJob(job);
  }

  return {
    canRecoverProviderTask,
    cancelProviderTask,
    reconcileRecoverableGenerationJob,

    /** Whether the results of a running request could be fetched again later. */
    canFetchResultsAgain(jobId: string | undefined) {
      const job = jobId ? jobs.getGenerationJob(jobId) : undefined;
      return job !== undefined && resumesBrokenRequest(job);
    },

    /**
     * The status of a job whose request failed while its provider is working on it; undefined when
     * the job has really ended. Only the provider's own final answer ends it, since the result may
     * still be available after any other error.
     */
    keepProviderTaskRecovering(error: unknown, job: GenerationJob) {
      if (!resumesBrokenRequest(job) || hasTaskEnded(error)) return undefined;
      const entry = tracker.updateGeneration(job.nodeId, {
        ...identityOf(job),
        phase: 'reconnecting',
        label: 'Reconnecting to provider',
        detail: 'Connection was interrupted; recovering the original provider task',
        providerState: 'recovering',
      });
      return entry && describeEntry(entry);
    },

    /**
     * The status of a job for somebody who waits for it. If the provider can't be reached, the last
     * known status is returned.
     */
    async readCurrentStatus(
      job: GenerationJob,
      settings: GenerationSettings,
    ): Promise<GenerationStatusResponse> {
      try {
        return await reconcileRecoverableGenerationJob(job, settings);
      } catch (error) {
        const reason = createKeyRemover(settings).fromText(messageOf(error));
        console.warn('[Generation Recovery] A task could not be asked for:', reason);
        return { detail: reason, ...describeJob(jobs.getGenerationJob(job.jobId) ?? job) };
      }
    },
  };
}

const PENDING_PHASES: Record<string, string> = {
  recovering: 'reconnecting',
  queued: 'provider_queued',
};

const identityOf = (job: GenerationJob) => ({
  generationJobId: job.jobId,
  workflowId: job.workflowId,
});
