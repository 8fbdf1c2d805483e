import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import { createGenerationTracker } from '../generationTracker.ts';
import { GENERATION_PROVIDERS } from '../providers/index.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import { createActiveGenerations } from './active-generations.ts';
import { createGenerationHandler } from './handler.ts';
import { imageGeneration } from './image-generation.ts';
import { createGenerationRecovery } from './recovery.ts';
import { createRecoverySweep } from './recovery-sweep.ts';
import { createGenerationStatusHandler } from './status-handler.ts';
import { videoGeneration } from './video-generation.ts';

export type GenerationService = ReturnType<typeof createGenerationService>;

/** Everything that makes media with outside services and the user's own keys. */
export function createGenerationService({
  jobs,
  onJobSaved,
  providers = GENERATION_PROVIDERS,
}: {
  jobs: GenerationJobs;
  /** Hears of every change of a job, right after it is on disk. */
  onJobSaved?: (job: GenerationJob) => void;
  providers?: readonly GenerationProvider[];
}) {
  const tracker = createGenerationTracker({ jobs, onJobSaved });
  const active = createActiveGenerations();
  const recovery = createGenerationRecovery({ jobs, tracker, active, providers });
  const parts = { jobs, tracker, active, providers, recovery };
  return {
    generateImageHandler: createGenerationHandler(parts, imageGeneration),
    generateVideoHandler: createGenerationHandler(parts, videoGeneration),
    generationStatusHandler: createGenerationStatusHandler(parts),
    ...createRecoverySweep(parts),
  };
}
