import type { GenerationAnswer, GenerationParts, GenerationRun } from './handler.ts';
import { describeJob, isOpen, wasSubmitted } from './job-status.ts';

const CONFLICT = 'Generation job ID is already bound to a different request.';

/**
 * Reserves the job id that the caller chose. A job that may have reached its provider is never
 * submitted again: the answer tells its result, its progress or its failure. No answer means that the
 * caller may generate.
 */
export async function reuseExplicitGenerationJob(
  { jobs, active, recovery }: GenerationParts,
  { nodeId, identity, settings }: GenerationRun,
): Promise<GenerationAnswer | undefined> {
  const { generationJobId: jobId, workflowId, provider } = identity;
  if (!jobId || !workflowId || !nodeId) return undefined;

  const known = jobs.getGenerationJob(jobId);
  const mayBeTakenOver =
    !active.activeImageGenerationJobIds.has(jobId) && !(known && wasSubmitted(known));
  const { job, claimed, conflict } = jobs.claimGenerationJob(
    {
      ...{ ...identity, jobId, nodeId },
      status: 'queued',
      phase: 'preparing',
      label: `Preparing ${provider}`,
      detail: 'Request reserved before provider submission',
    },
    { staleAfterMs: mayBeTakenOver ? undefined : Number.POSITIVE_INFINITY },
  );
  if (claimed) return undefined;
  if (conflict) return { statusCode: 409, payload: { error: CONFLICT } };

  if (!isOpen(job) && job.status !== 'succeeded' && !wasSubmitted(job)) return undefined;
  const state =
    isOpen(job) && recovery.canRecoverProviderTask(job)
      ? await recovery.reconcileRecoverableGenerationJob(job, settings)
      : describeJob(job);
  if (state.status === 'success') return { statusCode: 200, payload: state };
  if (state.status === 'error') {
    return { statusCode: 409, payload: { ...state, error: state.errorMessage } };
  }
  const { phase = 'generating', label = 'Generation already in progress' } = state;
  return { statusCode: 202, payload: { ...state, phase, label } };
}
