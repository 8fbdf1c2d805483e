import { clamp } from '../../../shared/clamp.ts';
import { messageOf } from '../../../shared/failure.ts';
import { LONGEST_TASK_MS } from '../../../shared/services/follow-task.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../../../shared/services/paid-request.ts';
import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { GenerationTracker } from '../generationTracker.ts';
import { createKeyRemover } from '../providers/failures.ts';
import type { BackendSettings } from '../providers/provider.ts';
import type { ActiveGenerations } from './active-generations.ts';
import { wasSubmitted } from './job-status.ts';
import type { GenerationRecovery } from './recovery.ts';
import { endJob } from './saved-results.ts';

const DEFAULT_INTERVAL_MS = 30_000;

/**
 * Regularly asks providers about tasks whose requests have ended, including those from before a
 * restart.
 */
export function createRecoverySweep({
  jobs,
  tracker,
  active,
  recovery,
}: {
  jobs: GenerationJobs;
  active: ActiveGenerations;
  tracker: GenerationTracker;
  recovery: GenerationRecovery;
}) {
  const { tries } = recovery;

  async function reconcileRecoverableGenerationJobs(
    settings: BackendSettings,
    { limit = 100 } = {},
  ) {
    const dayAgo = new Date(Date.now() - LONGEST_TASK_MS).toISOString();
    const open = [
      ...jobs.listRecoverableGenerationJobs({ limit: 1000 }),
      ...jobs.listAwaitingLateResults(dayAgo),
    ];
    const openIds = new Set(open.map(({ jobId }) => jobId));
    tries.keepOnly(openIds);

    // Sort by the last try, so that jobs that always fail don't hold up the others.
    const due = open
      .filter(recovery.canRecoverProviderTask)
      .filter((job) => tries.isDue(job) && !recovery.isRecovering(job) && !active.isElsewhere(job))
      .sort((a, b) => tries.lastAt(a.jobId) - tries.lastAt(b.jobId))
      .slice(0, limit);
    const results = await Promise.all(due.map((job) => isReconciled(job, settings)));
    return {
      inspected: open.length,
      attempted: due.length,
      failed: results.filter((isDone) => !isDone).length,
    };
  }

  async function isReconciled(job: GenerationJob, settings: BackendSettings) {
    try {
      await recovery.reconcileRecoverableGenerationJob(job, settings);
      return true;
    } catch (error) {
      const reason = createKeyRemover(settings).fromText(messageOf(error));
      console.error('[Generation Recovery] Reconciliation failed:', reason);
      return false;
    }
  }

  /**
   * Ends the jobs without a task id whose process is gone, since no provider can be asked about
   * them.
   */
  function endInterruptedJobs() {
    for (const job of jobs.listUnfinishedGenerationJobs()) {
      if (job.providerTaskId || active.isElsewhere(job)) continue;
      const errorMessage = wasSubmitted(job)
        ? `Morlavex stopped before ${job.provider ?? 'the provider'} answered. ${MAY_HAVE_BEEN_CHARGED}`
        : 'Generation was interrupted. Run it again.';
      endJob(tracker, job, { errorMessage });
    }
  }

  return {
    reconcileRecoverableGenerationJobs,

    /** Starts the regular checks. Call it once, before the first request is served. */
    startGenerationRecoveryReconciliation(
      settings: BackendSettings,
      options: { intervalMs?: number; limit?: number } = {},
    ) {
      const intervalMs = sweepInterval(options.intervalMs);
      // One check doesn't wait for the last one, which may still be downloading a large clip.
      const sweep = () =>
        reconcileRecoverableGenerationJobs(settings, options).catch((error) => {
          console.error('[Generation Recovery] Sweep failed:', messageOf(error));
          return { inspected: 0, attempted: 0, failed: 1 };
        });
      endInterruptedJobs();
      const timer = setInterval(sweep, intervalMs).unref();
      return { ready: sweep(), intervalMs, stop: () => clearInterval(timer) };
    },
  };
}

function sweepInterval(
  given = Number(process.env.MORLAVEX_GENERATION_RECOVERY_INTERVAL_MS),
): number {
  return clamp(given || DEFAULT_INTERVAL_MS, 5000, 300_000);
}
