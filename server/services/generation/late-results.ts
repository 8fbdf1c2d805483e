import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { BackendSettings } from '../providers/provider.ts';
import type { RecoveryOutcome } from '../providerTaskRecovery.ts';
import { collectRecoveredResults, typeOf } from './recovered-result.ts';
import { describeMissing } from './result-files.ts';

/**
 * Whether the job has ended without results that were made, because their host didn't deliver them. They may
 * still come, and then go into the media history.
 */
export const awaitsLateResults = ({ metadata }: GenerationJob) => metadata.awaitsLate === true;

/** Saves the results that were missing. Throws while their host still doesn't deliver them. */
export async function saveLateResults(
  jobs: GenerationJobs,
  job: GenerationJob,
  recovery: RecoveryOutcome,
  settings: BackendSettings,
) {
  if (recovery.status === 'pending') return;
  const metadata = { ...job.metadata, awaitsLate: false };
  if (recovery.status === 'error') {
    jobs.saveGenerationJob({ jobId: job.jobId, metadata });
    return;
  }
  const collected = await collectRecoveredResults({ jobs, job, recovery, settings });
  const loss = describeMissing({ type: typeOf(job), label: recovery.provider }, collected);
  if (loss?.mayComeLater) throw loss.failure;
  const [resultUrl] = collected.urls;
  jobs.saveGenerationJob({
    jobId: job.jobId,
    metadata: { ...metadata, missingResults: loss?.notice },
    ...(resultUrl && {
      status: 'succeeded',
      errorMessage: null,
      resultUrl,
      resultUrls: collected.urls,
    }),
  });
}
