import { Failure } from '../../../shared/failure.ts';
import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { GenerationTracker } from '../generationTracker.ts';
import type { GeneratedMedia, GenerationSettings } from '../providers/provider.ts';
import type { RecoveryOutcome } from '../providerTaskRecovery.ts';
import { fetchResults, pictureExtension } from './fetch-results.ts';
import { type JobStatus, startOf } from './job-status.ts';
import {
  createProviderGenerationMetadata,
  normalizeProviderGenerationMetadata,
} from './provider-generation.ts';
import { saveResults } from './result-files.ts';

const JPEG_START = 0xff;

/** Brings the media of a task that finished without its request into the library. */
export async function saveRecoveredProviderResult(
  { jobs, tracker }: { jobs: GenerationJobs; tracker: GenerationTracker },
  job: GenerationJob,
  recovery: RecoveryOutcome,
  settings: GenerationSettings,
): Promise<JobStatus> {
  const type = job.type === 'image' ? ('image' as const) : ('video' as const);
  const { jobId, workflowId, nodeId, model, providerTaskId, providerTaskKind } = job;
  const { provider, providerId, providerState, draftId } = recovery;
  const task = { providerTaskId, providerTaskKind };
  const identity = { generationJobId: jobId, workflowId, type, ...task };
  tracker.updateGeneration(nodeId, {
    ...identity,
    phase: 'saving',
    label: `Saving ${type}`,
    detail: 'Writing recovered provider result to the local library',
    providerState: 'success',
  });

  const media = mediaOf(type, recovery);
  if (media.length === 0) {
    throw new Failure('Recovered provider task completed but returned no result media');
  }
  const folder = type === 'image' ? settings.IMAGES_DIR : settings.VIDEOS_DIR;
  const files = await fetchResults(type, folder, media, `${provider} recovery`);

  const earlier = normalizeProviderGenerationMetadata(job.providerGeneration);
  const isOmni = model === 'gemini-omni';
  const providerGeneration = createProviderGenerationMetadata({
    ...{ ...earlier, providerId, modelId: model ?? earlier?.modelId ?? 'unknown', ...task },
    interactionId: isOmni ? providerTaskId : earlier?.interactionId,
    statefulEditable: isOmni || earlier?.statefulEditable,
    draftId: draftId ?? earlier?.draftId,
  });
  // The node's own names belong to its newest attempt.
  const isNewest = jobs.findLatestGenerationJob(nodeId, { workflowId })?.jobId === jobId;
  const resultUrls = saveResults(
    type,
    folder,
    files,
    { nodeId: isNewest ? nodeId : undefined, jobId, asList: files.length > 1 },
    { prompt: job.prompt ?? '', model: model ?? 'unknown', ...task, providerGeneration },
  );

  const result = {
    resultUrl: resultUrls[0],
    ...{ resultUrls, provider, model, ...task, providerGeneration, providerState },
    label: 'Generation recovered',
    detail: 'Provider task finished after restart and result was saved',
  };
  tracker.completeGeneration(nodeId, { ...identity, ...result, providerId });
  return {
    ...{ status: 'success', type, phase: 'recovered', ...result },
    createdAt: new Date().toISOString(),
    generationStartedAt: startOf(job),
  };
}

function mediaOf(type: 'image' | 'video', recovery: RecoveryOutcome): GeneratedMedia[] {
  const { imageResultUrls, resultUrls, imageBuffers, videoBuffer, imageBuffer } = recovery;
  const urls = imageResultUrls ?? resultUrls ?? [];
  const single = videoBuffer ?? imageBuffer;
  const buffers = type === 'image' && imageBuffers?.length ? imageBuffers : single ? [single] : [];
  const count = Math.max(urls.length, buffers.length);
  const media = Array.from({ length: count }, (_, index): GeneratedMedia[] => {
    const [bytes, url] = [buffers[index], urls[index] ?? undefined];
    const mimeType = bytes?.[0] === JPEG_START ? 'image/jpeg' : undefined;
    const extension = type === 'video' ? 'mp4' : pictureExtension(url, mimeType);
    return bytes ? [{ bytes, extension }] : url ? [{ url }] : [];
  }).flat();
  return type === 'image' ? media : media.slice(0, 1);
}
