import { messageOf } from '../../../shared/failure.ts';
import type { GenerationStatus } from '../../../shared/generation-answers.ts';
import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import { createSlots } from '../../utils/slots.ts';
import type { GenerationTracker, LiveGenerationEntry } from '../generationTracker.ts';
import type { GenerationProvider, GenerationSettings } from '../providers/provider.ts';
import {
  createProviderTaskRecovery,
  providerIdOf,
  type RecoveryOutcome,
} from '../providerTaskRecovery.ts';
import type { ActiveGenerations } from './active-generations.ts';
import { isPassingFailure } from './failures.ts';
import { describeJob } from './job-status.ts';
import { saveRecoveredProviderResult } from './recovered-result.ts';

/** Each finished task stands in memory until it is saved. */
const TASKS_AT_ONCE = 8;

type JobState = GenerationStatus | LiveGenerationEntry;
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
  const { canRecoverProviderTask, resumesBrokenRequest, recoverProviderTask } =
    createProviderTaskRecovery(providers);
  const activeProviderRecoveries = new Map<string, Promise<JobState>>();
  const taskSlot = createSlots(TASKS_AT_ONCE);

  /** Everybody who meets the same task at the same time shares one read and one save. */
  function recoverProviderTaskOnce(job: GenerationJob, settings: GenerationSettings) {
    const key = `${providerIdOf(job)}:${job.providerTaskId}`;
    const running = activeProviderRecoveries.get(key);
    if (running) return running;
    const recovery = taskSlot(() => recover(job.jobId, settings)).finally(() =>
      activeProviderRecoveries.delete(key),
    );
    activeProviderRecoveries.set(key, recovery);
    return recovery;
  }

  async function recover(jobId: string, settings: GenerationSettings): Promise<JobState> {
    // Somebody else may have brought it to its end while this recovery waited.
    const job = jobs.getGenerationJob(jobId)!;
    if (job.status !== 'queued' && job.status !== 'running') return describeJob(job);
    const outcome = await recoverProviderTask(job, settings);
    if (outcome.status !== 'success') return follow(job, outcome);
    try {
      return await saveRecoveredProviderResult({ jobs, tracker }, job, outcome, settings);
    } catch (error) {
      tracker.updateGeneration(job.nodeId, {
        ...identityOf(job),
        phase: 'recovery_attachment_failed',
        label: 'Provider result awaiting attachment',
        detail: messageOf(error),
        providerState: outcome.providerState ?? 'success',
      });
      throw error;
    }
  }

  /** The task goes on, or has failed. */
  function follow(job: GenerationJob, outcome: RecoveryOutcome): JobState {
    const { status, label, detail, providerState, errorMessage } = outcome;
    const identity = { ...identityOf(job), label, providerState };
    if (status === 'error') {
      const reason = errorMessage || 'Provider task failed after recovery polling';
      return tracker.failGeneration(job.nodeId, {
        ...{ ...identity, detail: reason, errorMessage: reason },
      })!;
    }
    const phase = PENDING_PHASES[providerState?.trim().toLowerCase() ?? ''] ?? 'generating';
    return tracker.updateGeneration(job.nodeId, { ...identity, phase, detail })!;
  }

  return {
    canRecoverProviderTask,

    /** The state of a job whose request broke off, when its task can still finish. */
    keepProviderTaskRecovering(error: unknown, job: GenerationJob) {
      if (!resumesBrokenRequest(job) || !isPassingFailure(error, job.providerState)) {
        return undefined;
      }
      return tracker.updateGeneration(job.nodeId, {
        ...identityOf(job),
        phase: 'reconnecting',
        label: 'Reconnecting to provider',
        detail: 'Connection was interrupted; recovering the original provider task',
        providerState: 'recovering',
      });
    },

    /** Asks the provider, unless a request of this process does so already. */
    async reconcileRecoverableGenerationJob(job: GenerationJob, settings: GenerationSettings) {
      if (!active.isBeingServed(job)) return recoverProviderTaskOnce(job, settings);
      return tracker.getGeneration(job.nodeId, job.workflowId) ?? describeJob(job);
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
