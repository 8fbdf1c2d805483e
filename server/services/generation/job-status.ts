import type { GenerationStatus } from '../../../shared/generation-answers.ts';
import { variationJobId } from '../../../shared/variation-jobs.ts';
import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { LiveGenerationEntry } from '../generationTracker.ts';
import { normalizeProviderGenerationMetadata } from '../providers/provider-generation.ts';

export const resultUrlsOf = ({ resultUrl, resultUrls }: GenerationJob) =>
  resultUrls.length > 0 || !resultUrl ? resultUrls : [resultUrl];

export const startOf = ({ startedAt, createdAt }: GenerationJob) => startedAt ?? createdAt;

export const isOpen = ({ status }: GenerationJob) => status === 'queued' || status === 'running';

/** Whether the job may have reached its provider, and so may have cost money. */
export const wasSubmitted = ({ providerTaskId, metadata }: GenerationJob) =>
  Boolean(providerTaskId) || metadata.submitted === true;

/** Whoever asks for the job is told, not only who asks first. */
const lossOf = (metadata: Record<string, unknown> = {}) => ({
  missingResults: metadata.missingResults as string | undefined,
});

/** Every request of an order, whatever project its node belongs to by now. */
export const findOrder = (jobs: Pick<GenerationJobs, 'getGenerationJob'>, orderId: string) =>
  [orderId, ...[1, 2, 3, 4].map((number) => variationJobId(orderId, number))].flatMap(
    (jobId) => jobs.getGenerationJob(jobId) ?? [],
  );

export const describeEntry = (entry: LiveGenerationEntry): GenerationStatus => ({
  ...entry,
  ...lossOf(entry.metadata),
  type: entry.type === 'image' ? 'image' : 'video',
  generationStartedAt: entry.startedAt,
});

/** How a job stands, from its row alone. */
export function describeJob(job: GenerationJob): GenerationStatus {
  const { status, phase, label, detail, provider, model, updatedAt, completedAt } = job;
  const { providerTaskId, providerTaskKind, providerState } = job;
  const common = {
    type: job.type === 'image' ? ('image' as const) : ('video' as const),
    provider,
    model,
    providerTaskId,
    providerTaskKind,
    providerState,
    updatedAt,
    generationStartedAt: startOf(job),
  };
  if (isOpen(job)) {
    return { status: 'pending', ...common, phase, label, detail };
  }
  const resultUrls = resultUrlsOf(job);
  if (status !== 'succeeded' || resultUrls.length === 0) {
    const errorMessage =
      job.errorMessage ?? `Generation ${status === 'cancelled' ? 'cancelled' : 'failed'}`;
    return { status: 'error', ...common, errorMessage };
  }
  return {
    status: 'success',
    ...common,
    resultUrl: job.resultUrl ?? resultUrls[0],
    resultUrls,
    ...lossOf(job.metadata),
    providerGeneration: normalizeProviderGenerationMetadata(job.providerGeneration),
    createdAt: completedAt ?? updatedAt,
  };
}
