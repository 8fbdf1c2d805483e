import { messageOf } from '../../../shared/failure.ts';
import type { GenerationStatus } from '../../../shared/generation-answers.ts';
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
import { describeEntry, describeJob, isOpen } from './job-status.ts';
import { saveRecoveredProviderResult } from './recovered-result.ts';

export type GenerationRecovery = ReturnType<typeof createGenerationRecovery>;

/** Brings jobs to their end whose requests ended before the provider did. */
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
  const activeProviderRecoveries = new Map<string, Promise<GenerationStatus>>();

  /** Everybody who meets the same task at the same time shares one read and one save. */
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

  async function recover(jobId: string, settings: GenerationSettings): Promise<GenerationStatus> {
    // The caller's copy may be old, and somebody else has brought the job to its end.
    const job = jobs.getGenerationJob(jobId)!;
    if (!isOpen(job)) return describeJob(job);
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

  /** Asks the provider, unless a request of this process does so already. */
  async function reconcileRecoverableGenerationJob(
    job: GenerationJob,
    settings: GenerationSettings,
  ) {
    if (!active.isBeingServed(job)) return recoverProviderTaskOnce(job, settings);
    const live = tracker.getGeneration(job.nodeId, job.workflowId);
    // Parallel requests of one node share its live entry.
    return live?.generationJobId === job.jobId ? describeEntry(live) : describeJob(job);
  }

  return {
    canRecoverProviderTask,
    cancelProviderTask,
    reconcileRecoverableGenerationJob,

    /** Whether the results of a request that is being served could be had a second time. */
    canFetchAgain(jobId: string | undefined) {
      const job = jobId ? jobs.getGenerationJob(jobId) : undefined;
      return job !== undefined && resumesBrokenRequest(job);
    },

    /**
     * The state of a job whose request broke off while its provider has the task. Only the provider's
     * own last word ends that: whatever else went wrong, the result may still be had.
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

    /** How the job stands, for somebody who waits for it: a provider that can't be asked is no end. */
    async askHowItStands(
      job: GenerationJob,
      settings: GenerationSettings,
    ): Promise<GenerationStatus> {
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
