import type { GenerationStatusResponse } from '../../../shared/generation-answers.ts';
import { variationJobIdsOf } from '../../../shared/variation-jobs.ts';
import type { JobMetadata } from '../../db/generation-job.ts';
import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { LiveGenerationEntry } from '../generationTracker.ts';
import { normalizeProviderGenerationMetadata } from '../providers/provider-generation.ts';

export const resultUrlsOf = ({ resultUrl, resultUrls }: GenerationJob) =>
  resultUrls.length > 0 || !resultUrl ? resultUrls : [resultUrl];

export const jobStartedAt = ({ startedAt, createdAt }: GenerationJob) => startedAt ?? createdAt;

export const isUnfinishedJob = ({ status }: GenerationJob) =>
  status === 'queued' || status === 'running';

/** Whether the job may have reached its provider, and may therefore have cost money. */
export const wasSubmitted = ({ providerTaskId, metadata }: GenerationJob) =>
  Boolean(providerTaskId) || metadata.submitted === true;

/**
 * The message about missing results, and the service's own answer to a failed order. They are stored with
 * the job, so that every later request gets them too.
 */
const outcomeOf = ({ missingResults, failure }: JobMetadata = {}) => ({ missingResults, failure });

/**
 * All jobs of an order. They are found by their ids, since the node may belong to another project
 * by now.
 */
export const findOrderJobs = (jobs: Pick<GenerationJobs, 'getGenerationJob'>, orderId: string) =>
  [orderId, ...variationJobIdsOf(orderId)].flatMap((jobId) => jobs.getGenerationJob(jobId) ?? []);

export const describeEntry = (entry: LiveGenerationEntry): GenerationStatusResponse => ({
  ...entry,
  ...outcomeOf(entry.metadata),
  type: entry.type === 'image' ? 'image' : 'video',
  generationStartedAt: entry.startedAt,
});

/** The status of a job according to the database. */
export function describeJob(job: GenerationJob): GenerationStatusResponse {
  const { status, phase, label, detail, provider, model, prompt, updatedAt, completedAt } = job;
  const { providerTaskId, providerTaskKind, providerState } = job;
  const common = {
    type: job.type === 'image' ? ('image' as const) : ('video' as const),
    provider,
    model,
    prompt,
    providerTaskId,
    providerTaskKind,
    providerState,
    updatedAt,
    generationStartedAt: jobStartedAt(job),
  };
  if (isUnfinishedJob(job)) {
    return { status: 'pending', ...common, phase, label, detail };
  }
  const resultUrls = resultUrlsOf(job);
  if (status !== 'succeeded' || resultUrls.length === 0) {
    const errorMessage =
      job.errorMessage ?? `Generation ${status === 'cancelled' ? 'cancelled' : 'failed'}`;
    return { status: 'error', ...common, errorMessage, ...outcomeOf(job.metadata) };
  }
  return {
    status: 'success',
    ...common,
    resultUrl: job.resultUrl ?? resultUrls[0],
    resultUrls,
    ...outcomeOf(job.metadata),
    providerGeneration: normalizeProviderGenerationMetadata(job.providerGeneration),
    createdAt: completedAt ?? updatedAt,
  };
}
