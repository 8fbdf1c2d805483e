import { setTimeout as pause } from 'node:timers/promises';
import { messageOf } from '../../../shared/failure.ts';
import { generationCancelled } from '../../../shared/services/follow-task.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { createKeyRemover } from '../providers/failures.ts';
import type { BackendSettings } from '../providers/provider.ts';
import { recordCancelledOrder } from './job-claim.ts';
import { describeJob, findOrderJobs, isUnfinishedJob } from './job-status.ts';
import type { GenerationParts, HandlerRequest, HandlerResponse } from './parts.ts';
import { endJob } from './saved-results.ts';

/**
 * How long to wait for the provider to confirm an order, since it can't cancel an order that it
 * hasn't received.
 */
const LONGEST_WAIT_MS = 20_000;
const PAUSE_MS = 500;

/**
 * Cancels an order. If it hasn't been sent yet, it never is; otherwise the provider is asked to
 * stop it. Work that can't be stopped has to be paid, so its result is still saved in the media
 * history. An order of which some results are there and others are missing ends with what it has.
 */
export function createCancelHandler({ jobs, tracker, active, recovery }: GenerationParts) {
  async function isStopped(job: GenerationJob, settings: BackendSettings) {
    const { message: errorMessage } = generationCancelled();
    if (job.metadata.savedResults) {
      endJob(tracker, job, { errorMessage, isGivenUp: true });
      return false;
    }
    try {
      const task = await findTask(job.jobId);
      if (!task || !(await recovery.cancelProviderTask(task, settings))) return false;
    } catch (error) {
      const reason = createKeyRemover(settings).fromText(messageOf(error));
      console.warn('[Generation] The provider did not stop a task:', reason);
      return false;
    }
    if (!active.stop(job.jobId)) endJob(tracker, job, { errorMessage });
    return true;
  }

  /** The job as soon as its provider has confirmed it; undefined once it has ended. */
  async function findTask(jobId: string) {
    const end = Date.now() + LONGEST_WAIT_MS;
    for (;;) {
      const job = jobs.getGenerationJob(jobId);
      if (!job || !isUnfinishedJob(job) || Date.now() > end) return undefined;
      if (job.providerTaskId) return job;
      await pause(PAUSE_MS);
    }
  }

  return async function cancelGenerationHandler(
    { body, settings }: HandlerRequest,
    response: HandlerResponse,
  ) {
    const { workflowId = '', nodeId = '', jobId = '' } = (body ?? {}) as Record<string, string>;
    const known = findOrderJobs(jobs, jobId);
    if (known.length === 0 && workflowId && nodeId && jobId) {
      recordCancelledOrder(jobs, { workflowId, nodeId, jobId });
    }
    const meant = known.filter(isUnfinishedJob);
    for (const { jobId, type, nodeId, workflowId } of meant) {
      active.cancelUnsent(jobId);
      if (type === 'video') active.forgetVideo(nodeId, workflowId);
      else active.forgetImage(jobId);
    }
    const stopped = await Promise.all(meant.map((job) => isStopped(job, settings)));
    const kept = findOrderJobs(jobs, jobId).find(
      ({ status, metadata }) => status === 'succeeded' && metadata.savedResults,
    );
    return response.json({
      success: true,
      stopped: stopped.filter(Boolean).length,
      kept: kept && describeJob(kept),
    });
  };
}

/**
 * Cancels an order if nothing of it is at its service, so that it is sure to cost nothing. Any other goes on. It
 * decides without a pause, so that no turn comes in between.
 */
export function createWithdrawHandler({ jobs, active }: GenerationParts) {
  return async ({ body }: HandlerRequest, response: HandlerResponse) => {
    const { jobId = '' } = (body ?? {}) as Record<string, string>;
    const open = findOrderJobs(jobs, jobId).filter(isUnfinishedJob);
    const isWithdrawn =
      open.length > 0 && open.every((job) => active.hasOpenRequest(job) && !job.metadata.submitted);
    if (isWithdrawn) for (const job of open) active.cancelUnsent(job.jobId);
    return response.json({ isWithdrawn });
  };
}
