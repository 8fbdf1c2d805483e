import { setTimeout as pause } from 'node:timers/promises';
import { messageOf } from '../../../shared/failure.ts';
import { generationCancelled } from '../../../shared/services/follow-task.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { createKeyRemover } from '../providers/failures.ts';
import type { GenerationSettings } from '../providers/provider.ts';
import { refuseOrder } from './job-claim.ts';
import { findOrder, isOpen } from './job-status.ts';
import type { GenerationParts, HandlerRequest, HandlerResponse } from './parts.ts';

/** An order may still be on its way to the provider, which can't stop what it doesn't have. */
const LONGEST_WAIT_MS = 20_000;
const PAUSE_MS = 500;

/**
 * Nobody waits for an order any more: it stays here if it has not gone out, else the provider hears
 * of it. What that can't stop goes on, since it is paid for, and comes into the media history.
 */
export function createCancelHandler({ jobs, tracker, active, recovery }: GenerationParts) {
  async function isStopped(job: GenerationJob, settings: GenerationSettings) {
    try {
      const task = await findTask(job.jobId);
      if (!task || !(await recovery.cancelProviderTask(task, settings))) return false;
    } catch (error) {
      const reason = createKeyRemover(settings).fromText(messageOf(error));
      console.warn('[Generation] The provider did not stop a task:', reason);
      return false;
    }
    const { jobId, workflowId, nodeId } = job;
    if (!active.stop(jobId)) {
      const { message: errorMessage } = generationCancelled();
      tracker.failGeneration(nodeId, { generationJobId: jobId, workflowId, errorMessage });
    }
    return true;
  }

  /** The job as soon as its provider has it; nothing once it has ended. */
  async function findTask(jobId: string) {
    const end = Date.now() + LONGEST_WAIT_MS;
    for (;;) {
      const job = jobs.getGenerationJob(jobId);
      if (!job || !isOpen(job) || Date.now() > end) return undefined;
      if (job.providerTaskId) return job;
      await pause(PAUSE_MS);
    }
  }

  return async function cancelGenerationHandler(
    { body, settings }: HandlerRequest,
    response: HandlerResponse,
  ) {
    const { workflowId = '', nodeId = '', jobId = '' } = (body ?? {}) as Record<string, string>;
    const known = findOrder(jobs, jobId);
    if (known.length === 0 && workflowId && nodeId && jobId) {
      refuseOrder(jobs, { workflowId, nodeId, jobId });
    }
    const meant = known.filter(isOpen);
    for (const { jobId, type, nodeId, workflowId } of meant) {
      active.recall(jobId);
      if (type === 'video') active.giveUpVideo(nodeId, workflowId);
    }
    const stopped = await Promise.all(meant.map((job) => isStopped(job, settings)));
    return response.json({ success: true, stopped: stopped.filter(Boolean).length });
  };
}
