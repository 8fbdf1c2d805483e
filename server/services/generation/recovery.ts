import { type Failure, messageOf } from '../../../shared/failure.ts';
import { joinSentences } from '../../../shared/failure-text.ts';
import type { GenerationStatusResponse } from '../../../shared/generation-answers.ts';
import { limitConcurrency } from '../../../shared/limit-concurrency.ts';
import { hasTaskEnded, tellsRefusedContent } from '../../../shared/services/follow-task.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../../../shared/services/paid-request.ts';
import { orderIdOf, variationNumber } from '../../../shared/variation-jobs.ts';
import { withinTime } from '../../../shared/within-time.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { createKeyRemover } from '../providers/failures.ts';
import { isOwnTrouble } from '../providers/fetch-result.ts';
import type { BackendSettings } from '../providers/provider.ts';
import {
  createProviderTaskRecovery,
  providerIdOf,
  type RecoveryOutcome,
} from '../providerTaskRecovery.ts';
import { describeEntry, describeJob, findOrderJobs, isUnfinishedJob } from './job-status.ts';
import { awaitsLateResults, saveLateResults } from './late-results.ts';
import type { GenerationParts } from './parts.ts';
import { saveRecoveredProviderResult, typeOf } from './recovered-result.ts';
import { createRecoveryStatus } from './recovery-status.ts';
import { describeUndelivered } from './result-files.ts';
import { createTaskTries, describeRest, TRIES_FOR_MISSING } from './task-tries.ts';

export type GenerationRecovery = ReturnType<typeof createGenerationRecovery>;

/** The most tasks of one type that are checked at once, since each may have a result to download. */
const TASKS_AT_ONCE = 8;

/** How long somebody who asks for a status waits for the provider's answer and the download. */
const LONGEST_ANSWER_MS = 3000;

/** Finishes jobs whose requests ended before the provider was done. */
export function createGenerationRecovery({
  jobs,
  tracker,
  active,
  providers,
}: Omit<GenerationParts, 'recovery'>) {
  const { canRecoverProviderTask, resumesBrokenRequest, recoverProviderTask, cancelProviderTask } =
    createProviderTaskRecovery(providers);
  const status = createRecoveryStatus(jobs, tracker);
  const tries = createTaskTries();
  const activeProviderRecoveries = new Map<string, Promise<GenerationStatusResponse>>();
  // Separate, so that no picture waits until large clips have arrived.
  const inSlot = {
    image: limitConcurrency(TASKS_AT_ONCE),
    video: limitConcurrency(TASKS_AT_ONCE),
  };
  const taskKey = (job: GenerationJob) => `${providerIdOf(job)}:${job.providerTaskId}`;
  /** Whether the job's task is being recovered now. */
  const isRecovering = (job: GenerationJob) => activeProviderRecoveries.has(taskKey(job));
  const storedStatus = (job: GenerationJob) => describeJob(jobs.getGenerationJob(job.jobId) ?? job);

  /**
   * Recovers a task. Simultaneous calls for the same task share one request and one download, and
   * after a failure all of them wait until the next try is due.
   */
  function recoverProviderTaskOnce(job: GenerationJob, settings: BackendSettings) {
    const key = taskKey(job);
    const running = activeProviderRecoveries.get(key);
    if (running) return running;
    if (!tries.isDue(job)) return { ...storedStatus(job), ...describeRest(job) };
    const recovery = inSlot[typeOf(job)](() => recover(job.jobId, settings)).finally(() =>
      activeProviderRecoveries.delete(key),
    );
    activeProviderRecoveries.set(key, recovery);
    return recovery;
  }

  async function recover(
    jobId: string,
    settings: BackendSettings,
  ): Promise<GenerationStatusResponse> {
    // Read the job again: the caller's copy may be old, and the job may have ended meanwhile.
    const job = jobs.getGenerationJob(jobId)!;
    if (!isUnfinishedJob(job)) {
      if (awaitsLateResults(job)) await fetchLateResults(job, settings);
      return storedStatus(job);
    }
    let outcome: RecoveryOutcome | undefined;
    try {
      outcome = await recoverProviderTask(job, settings);
      const answer = await settle(job, outcome, settings);
      tries.noteAnswer(jobId);
      return answer;
    } catch (error) {
      return answerFailure(job, error, outcome, settings);
    }
  }

  async function fetchLateResults(job: GenerationJob, settings: BackendSettings) {
    try {
      const outcome = await recoverProviderTask(job, settings);
      await saveLateResults(jobs, job, outcome, settings);
      tries.noteAnswer(job.jobId);
    } catch (error) {
      tries.noteFailure(job, 'delivery', error);
      throw error;
    }
  }

  /**
   * Ends a job if its result will never come. Otherwise its status tells what is awaited, and the error is
   * thrown again.
   */
  function answerFailure(
    job: GenerationJob,
    error: unknown,
    outcome: RecoveryOutcome | undefined,
    settings: BackendSettings,
  ) {
    const { jobId } = job;
    const provider = job.provider ?? 'the provider';
    const latest = jobs.getGenerationJob(jobId)!;
    // The person may have stopped waiting meanwhile.
    if (!isUnfinishedJob(latest)) return describeJob(latest);
    const reason = createKeyRemover(settings).fromText(messageOf(error));
    if (hasTaskEnded(error) || tellsRefusedContent(error)) {
      return status.end(jobId, reason, outcome);
    }
    if (!outcome && lacksAccess(error)) status.tellMissingAccess(job);
    const what = outcome ? 'delivery' : 'question';
    const { failures, isRefused } = tries.noteFailure(job, what, error);
    if (isRefused) {
      const message = `The result could not be fetched from ${provider}: ${reason}`;
      return status.end(jobId, joinSentences(message, MAY_HAVE_BEEN_CHARGED));
    }
    const isDead = failures >= TRIES_FOR_MISSING && !isOwnTrouble((error as Error).cause);
    if (outcome && isDead && holdsBackOthers(job)) {
      jobs.saveGenerationJob({ jobId, metadata: { ...latest.metadata, awaitsLate: true } });
      return status.end(jobId, describeUndelivered([variationNumber(jobId) ?? 1], provider));
    }
    if (outcome) status.tellUndelivered(latest, reason, outcome);
    throw error;
  }

  /** Whether the order has other results, which are only shown once this one is there too. */
  const holdsBackOthers = ({ jobId }: GenerationJob) =>
    findOrderJobs(jobs, orderIdOf(jobId)).some(({ status }) => status === 'succeeded');

  function settle(job: GenerationJob, outcome: RecoveryOutcome, settings: BackendSettings) {
    if (outcome.status === 'pending') return status.follow(job, outcome);
    if (outcome.status === 'success') {
      return saveRecoveredProviderResult({ jobs, tracker }, job, outcome, settings);
    }
    const reason = outcome.errorMessage || 'Provider task failed after recovery polling';
    return status.end(job.jobId, createKeyRemover(settings).fromText(reason), outcome);
  }

  /**
   * The current status of a job. Asks the provider, unless an open request of this process is
   * already doing so, or another backend.
   */
  async function reconcileRecoverableGenerationJob(job: GenerationJob, settings: BackendSettings) {
    if (active.isElsewhere(job)) return describeJob(job);
    if (!active.hasOpenRequest(job)) return recoverProviderTaskOnce(job, settings);
    const live = tracker.getGeneration(job.nodeId, job.workflowId);
    // Parallel requests of one node share its live entry, which may belong to another job.
    return live?.generationJobId === job.jobId ? describeEntry(live) : describeJob(job);
  }

  return {
    tries,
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
      return status.tellReconnecting(job);
    },

    /** Notes that the process ends in order, so that its running downloads don't count as crashes. */
    noteOrderlyEnd() {
      if (activeProviderRecoveries.size === 0) return;
      try {
        for (const { jobId, ...job } of jobs.listUnfinishedGenerationJobs().filter(isRecovering)) {
          jobs.saveGenerationJob({ jobId, metadata: { ...job.metadata, deliveries: 0 } });
        }
      } catch (error) {
        console.warn('[Generation Recovery] The end could not be noted:', messageOf(error));
      }
    },

    isRecovering,

    /**
     * The status of a job for somebody who waits for it. If the provider can't be reached, or its
     * result takes long to arrive, the last known status is returned.
     */
    async readCurrentStatus(
      job: GenerationJob,
      settings: BackendSettings,
    ): Promise<GenerationStatusResponse> {
      try {
        const current = reconcileRecoverableGenerationJob(job, settings);
        return (await withinTime(LONGEST_ANSWER_MS, current)) ?? storedStatus(job);
      } catch (error) {
        const reason = createKeyRemover(settings).fromText(messageOf(error));
        console.warn('[Generation Recovery] A task could not be asked for:', reason);
        return { detail: reason, ...storedStatus(job) };
      }
    },
  };
}

/** Whether a provider can't be asked because its key is missing or no longer accepted. */
const lacksAccess = (error: unknown) => {
  const { code, statusCode = 0 } = error as Failure;
  return code === 'CREDENTIAL_MISSING' || statusCode === 401 || statusCode === 403;
};
