import { generationCancelled } from '../../../shared/services/follow-task.ts';
import { orderIdOf } from '../../../shared/variation-jobs.ts';
import type { GenerationJobs } from '../../db/generation-jobs.ts';
import { writeBeforeOrder } from '../../db/write-before-order.ts';
import { describeJob, isUnfinishedJob, wasSubmitted } from './job-status.ts';
import type { NodeRun } from './node-run.ts';
import type { GenerationParts, HandlerAnswer } from './parts.ts';

const CONFLICT = 'Generation job ID is already bound to a different request.';

const { message: GIVEN_UP } = generationCancelled();

/**
 * Records an order as cancelled that the backend hasn't received yet, for example while it was
 * starting. The order is then refused when it arrives.
 */
export const recordCancelledOrder = (
  jobs: GenerationJobs,
  order: { workflowId: string; nodeId: string; jobId: string },
) =>
  jobs.createGenerationJob({
    ...order,
    status: 'cancelled',
    errorMessage: GIVEN_UP,
    // The oldest possible date, so that the job never counts as the node's latest generation.
    startedAt: new Date(0).toISOString(),
  });

/** Whether the job, or the whole order that it is a variation of, was cancelled. */
const wasCancelled = (jobs: GenerationJobs, jobId: string) =>
  [jobId, orderIdOf(jobId)].some((id) => jobs.getGenerationJob(id)?.status === 'cancelled');

/**
 * Reserves the job id that the caller chose. Undefined means that the caller may generate. A job
 * that may already have reached its provider is never submitted again: the answer then contains its
 * result, progress or error.
 */
export async function reuseExplicitGenerationJob(
  parts: GenerationParts,
  run: NodeRun,
): Promise<HandlerAnswer | undefined> {
  const { recovery } = parts;
  const { generationJobId: jobId, workflowId } = run.identity;
  if (!jobId || !workflowId || !run.nodeId) return undefined;
  const claim = writeBeforeOrder(() => claimJob(parts, run, jobId));
  if (!claim) return { statusCode: 409, payload: { error: GIVEN_UP } };
  const { job, claimed, conflict } = claim;
  if (claimed) return undefined;
  if (conflict) return { statusCode: 409, payload: { error: CONFLICT } };

  if (!isUnfinishedJob(job) && job.status !== 'succeeded' && !wasSubmitted(job)) return undefined;
  const state =
    isUnfinishedJob(job) && recovery.canRecoverProviderTask(job)
      ? await recovery.readCurrentStatus(job, run.settings)
      : describeJob(job);
  if (state.status === 'success') return { statusCode: 200, payload: state };
  if (state.status === 'error') {
    return { statusCode: 409, payload: { ...state, error: state.errorMessage } };
  }
  const { phase = 'generating', label = 'Generation already in progress' } = state;
  return { statusCode: 202, payload: { ...state, phase, label } };
}

/** Reserves the job. Undefined when the order was cancelled before. */
function claimJob({ jobs, active }: GenerationParts, { nodeId, identity }: NodeRun, jobId: string) {
  if (wasCancelled(jobs, jobId)) return undefined;
  const known = jobs.getGenerationJob(jobId);
  const mayBeTakenOver =
    !active.activeImageGenerationJobIds.has(jobId) &&
    !(known && (wasSubmitted(known) || active.isElsewhere(known)));
  return jobs.claimGenerationJob(
    {
      ...identity,
      jobId,
      nodeId,
      status: 'queued',
      phase: 'preparing',
      label: `Preparing ${identity.provider}`,
      detail: 'Request reserved before provider submission',
      metadata: { process: active.process },
    },
    { staleAfterMs: mayBeTakenOver ? undefined : Number.POSITIVE_INFINITY },
  );
}
