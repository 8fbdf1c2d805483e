import type { GenerationStatus } from '../../../shared/generation-answers.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import type { LiveGenerationEntry } from '../generationTracker.ts';
import { normalizeProviderGenerationMetadata } from './provider-generation.ts';

export const resultUrlsOf = ({ resultUrl, resultUrls }: GenerationJob) =>
  resultUrls.length > 0 || !resultUrl ? resultUrls : [resultUrl];

export const startOf = ({ startedAt, createdAt }: GenerationJob) => startedAt ?? createdAt;

export const isOpen = ({ status }: GenerationJob) => status === 'queued' || status === 'running';

/** Whether the job may have reached its provider, and so may have cost money. */
export const wasSubmitted = ({ providerTaskId, metadata }: GenerationJob) =>
  Boolean(providerTaskId) || metadata.submitted === true;

export type JobStatus = GenerationStatus & { providerState?: string };

export const describeEntry = (entry: LiveGenerationEntry): JobStatus => ({
  ...entry,
  type: entry.type === 'image' ? 'image' : 'video',
  generationStartedAt: entry.startedAt,
});

/** How a job stands, from its row alone. */
export function describeJob(job: GenerationJob): JobStatus {
  const { status, phase, label, detail, provider, model, updatedAt, completedAt } = job;
  const { providerTaskId, providerTaskKind, providerState } = job;
  const common = {
    type: job.type === 'image' ? ('image' as const) : ('video' as const),
    ...{ provider, model, providerTaskId, providerTaskKind, providerState, updatedAt },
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
    providerGeneration: normalizeProviderGenerationMetadata(job.providerGeneration),
    createdAt: completedAt ?? updatedAt,
  };
}
