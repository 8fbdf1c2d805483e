import { generationCancelled } from '../../../shared/services/follow-task.ts';
import { orderIdOf } from '../../../shared/variation-jobs.ts';
import type { GenerationJobs } from '../../db/generation-jobs.ts';
import { writeBeforeOrder } from '../../db/write-before-order.ts';
import { describeJob, isOpen, wasSubmitted } from './job-status.ts';
import type { GenerationParts, HandlerAnswer } from './parts.ts';
import type { GenerationRun } from './run.ts';

const CONFLICT = 'Generation job ID is already bound to a different request.';

const { message: GIVEN_UP } = generationCancelled();

/** Given up before it came here, as while the backend was still starting: it must not cost anything. */
export const refuseOrder = (
  jobs: GenerationJobs,
  order: { workflowId: string; nodeId: string; jobId: string },
) =>
  jobs.createGenerationJob({
    ...order,
    status: 'cancelled',
    errorMessage: GIVEN_UP,
    // No news for a node that asks for its latest generation.
    startedAt: new Date(0).toISOString(),
  });

/** A variation ends with its whole order, too. */
const wasRefused = (jobs: GenerationJobs, jobId: string) =>
  [jobId, orderIdOf(jobId)].some((id) => jobs.getGenerationJob(id)?.status === 'cancelled');

/**
 * Reserves the job id that the caller chose. A job that may have reached its provider is never
 * submitted again: the answer tells its result, its progress or its failure. No answer means that the
 * caller may generate.
 */
export async function reuseExplicitGenerationJob(
  parts: GenerationParts,
  run: GenerationRun,
): Promise<HandlerAnswer | undefined> {
  const { recovery } = parts;
  const { generationJobId: jobId, workflowId } = run.identity;
  if (!jobId || !workflowId || !run.nodeId) return undefined;
  const claim = writeBeforeOrder(() => claimJob(parts, run, jobId));
  if (!claim) return { statusCode: 409, payload: { error: GIVEN_UP } };
  const { job, claimed, conflict } = claim;
  if (claimed) return undefined;
  if (conflict) return { statusCode: 409, payload: { error: CONFLICT } };

  if (!isOpen(job) && job.status !== 'succeeded' && !wasSubmitted(job)) return undefined;
  const state =
    isOpen(job) && recovery.canRecoverProviderTask(job)
      ? await recovery.askHowItStands(job, run.settings)
      : describeJob(job);
  if (state.status === 'success') return { statusCode: 200, payload: state };
  if (state.status === 'error') {
    return { statusCode: 409, payload: { ...state, error: state.errorMessage } };
  }
  const { phase = 'generating', label = 'Generation already in progress' } = state;
  return { statusCode: 202, payload: { ...state, phase, label } };
}

/** Nothing for an order that was given up before. */
function claimJob(
  { jobs, active }: GenerationParts,
  { nodeId, identity }: GenerationRun,
  jobId: string,
) {
  if (wasRefused(jobs, jobId)) return undefined;
  const known = jobs.getGenerationJob(jobId);
  const mayBeTakenOver =
    !active.activeImageGenerationJobIds.has(jobId) && !(known && wasSubmitted(known));
  return jobs.claimGenerationJob(
    {
      ...identity,
      jobId,
      nodeId,
      status: 'queued',
      phase: 'preparing',
      label: `Preparing ${identity.provider}`,
      detail: 'Request reserved before provider submission',
    },
    { staleAfterMs: mayBeTakenOver ? undefined : Number.POSITIVE_INFINITY },
  );
}
