import { messageOf } from '../../../shared/failure.ts';
import { LONGEST_TASK_MS } from '../../../shared/services/follow-task.ts';
import { MAY_HAVE_BEEN_CHARGED, wasUnreachable } from '../../../shared/services/paid-request.ts';
import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import { limitConcurrency } from '../../utils/limit-concurrency.ts';
import type { GenerationTracker } from '../generationTracker.ts';
import { createKeyRemover } from '../providers/failures.ts';
import type { GenerationSettings } from '../providers/provider.ts';
import { jobStartedAt, wasSubmitted } from './job-status.ts';
import type { GenerationRecovery } from './recovery.ts';

/** The most tasks checked at once, since each may have a whole video to download. */
const TASKS_AT_ONCE = 8;
const DEFAULT_INTERVAL_MS = 30_000;
const LONGEST_PAUSE_MS = 30 * 60_000;
/**
 * How often a provider must refuse before an old task is given up. It counts answers, so that a
 * task is asked for this often even after a long time without the application running.
 */
const REFUSALS_BEFORE_GIVING_UP = 5;

interface Tries {
  lastAt: number;
  nextAt: number;
  /** The number of failures in a row. */
  failures: number;
}

/**
 * Regularly asks providers about tasks whose requests have ended, including those from before a
 * restart.
 */
export function createRecoverySweep({
  jobs,
  tracker,
  recovery,
}: {
  jobs: GenerationJobs;
  tracker: GenerationTracker;
  recovery: GenerationRecovery;
}) {
  const tries = new Map<string, Tries>();
  const taskSlot = limitConcurrency(TASKS_AT_ONCE);

  async function reconcileRecoverableGenerationJobs(
    settings: GenerationSettings,
    { limit = 100 } = {},
  ) {
    const open = jobs.listRecoverableGenerationJobs({ limit: 1000 });
    const openIds = new Set(open.map(({ jobId }) => jobId));
    for (const jobId of tries.keys()) if (!openIds.has(jobId)) tries.delete(jobId);

    // Sort by the last try, so that jobs that always fail don't hold up the others.
    const lastTry = ({ jobId }: GenerationJob) => tries.get(jobId)?.lastAt ?? 0;
    const due = open
      .filter(recovery.canRecoverProviderTask)
      .filter(({ jobId }) => (tries.get(jobId)?.nextAt ?? 0) <= Date.now())
      .sort((a, b) => lastTry(a) - lastTry(b))
      .slice(0, limit);
    const results = await Promise.all(
      due.map((job) => taskSlot(() => isReconciled(job, settings))),
    );
    return {
      inspected: open.length,
      attempted: due.length,
      failed: results.filter((isDone) => !isDone).length,
    };
  }

  async function isReconciled(job: GenerationJob, settings: GenerationSettings) {
    const lastAt = Date.now();
    const isOld = lastAt - Date.parse(jobStartedAt(job)) > LONGEST_TASK_MS;
    const provider = job.provider ?? 'The provider';
    try {
      const { status } = await recovery.reconcileRecoverableGenerationJob(job, settings);
      tries.set(job.jobId, { lastAt, nextAt: 0, failures: 0 });
      if (isOld && status === 'pending') giveUp(job, `${provider} did not finish this in a day.`);
      return true;
    } catch (error) {
      const reason = createKeyRemover(settings).fromText(messageOf(error));
      console.error('[Generation Recovery] Reconciliation failed:', reason);
      const answered = wasUnreachable(error) ? 0 : 1;
      const failures = (tries.get(job.jobId)?.failures ?? 0) + answered;
      const pause = Math.min(
        LONGEST_PAUSE_MS,
        DEFAULT_INTERVAL_MS * 2 ** Math.max(0, failures - 1),
      );
      tries.set(job.jobId, { lastAt, nextAt: lastAt + pause, failures });
      if (isOld && failures >= REFUSALS_BEFORE_GIVING_UP) {
        giveUp(job, `${provider} could not deliver this result: ${reason}`);
      }
      return false;
    }
  }

  function giveUp({ jobId, workflowId, nodeId }: GenerationJob, errorMessage: string) {
    tracker.failGeneration(nodeId, { generationJobId: jobId, workflowId, errorMessage });
  }

  /**
   * Ends the jobs of an earlier process that have no task id, since no provider can be asked about
   * them.
   */
  function endInterruptedJobs() {
    for (const job of jobs.listUnfinishedGenerationJobs()) {
      if (job.providerTaskId) continue;
      giveUp(
        job,
        wasSubmitted(job)
          ? `Morlavex stopped before ${job.provider ?? 'the provider'} answered. ${MAY_HAVE_BEEN_CHARGED}`
          : 'Generation was interrupted. Run it again.',
      );
    }
  }

  return {
    reconcileRecoverableGenerationJobs,

    /** Starts the regular checks. Call it once, before the first request is served. */
    startGenerationRecoveryReconciliation(
      settings: GenerationSettings,
      options: { intervalMs?: number; limit?: number } = {},
    ) {
      const intervalMs = sweepInterval(options.intervalMs);
      let running: ReturnType<typeof reconcileRecoverableGenerationJobs> | undefined;
      const sweep = () => {
        running ??= reconcileRecoverableGenerationJobs(settings, options)
          .catch((error) => {
            console.error('[Generation Recovery] Sweep failed:', messageOf(error));
            return { inspected: 0, attempted: 0, failed: 1 };
          })
          .finally(() => {
            running = undefined;
          });
        return running;
      };
      endInterruptedJobs();
      const timer = setInterval(sweep, intervalMs).unref();
      return { ready: sweep(), intervalMs, stop: () => clearInterval(timer) };
    },
  };
}

function sweepInterval(
  given = Number(process.env.MORLAVEX_GENERATION_RECOVERY_INTERVAL_MS),
): number {
  return Math.min(300_000, Math.max(5_000, given || DEFAULT_INTERVAL_MS));
}
