/*
 * Builds the generation service by wiring its parts together and returning the handlers and
 * recovery functions as one object. The image and video handlers, cancelling, status and recovery
 * all work on the same tracker, job store and record of active runs, so a run started by one is
 * visible to the others.
 */
import type { GenerationJobs } from '../../db/generation-jobs.ts';
import { type LivingProcesses, NO_OTHER_PROCESS } from '../../utils/living-processes.ts';
import { createGenerationTracker, type GenerationListeners } from '../generationTracker.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import { createActiveGenerations } from './active-generations.ts';
import { createCancelHandler, createWithdrawHandler } from './cancel-handler.ts';
import { createGenerationHandler } from './handler.ts';
import { imageGeneration } from './image-generation.ts';
import { GENERATION_PROVIDERS } from './provider-table.ts';
import { createGenerationRecovery } from './recovery.ts';
import { createRecoverySweep } from './recovery-sweep.ts';
import { createStatusHandlers } from './status-handler.ts';
import { videoGeneration } from './video-generation.ts';

/**
 * Derived from the factory, so whatever is added to the returned object becomes part of the type.
 */
export type GenerationService = ReturnType<typeof createGenerationService>;

/** Generates images and videos with outside providers and the user's own keys. */
export function createGenerationService({
  jobs,
  providers = GENERATION_PROVIDERS,
  processes = NO_OTHER_PROCESS,
  ...listeners
}: GenerationListeners & {
  jobs: GenerationJobs;
  providers?: readonly GenerationProvider[];
  processes?: LivingProcesses;
}) {
  // Takes the remaining options as its listeners.
  const tracker = createGenerationTracker({ jobs, ...listeners });
  const active = createActiveGenerations(processes);
  // Needs the tracker and the active runs, so it is created after them and before the handlers,
  // which reach it through the parts. A second instance of either would not see the runs that the
  // handlers register.
  const recovery = createGenerationRecovery({ jobs, tracker, active, providers });
  const parts = { jobs, tracker, active, providers, recovery };
  return {
    generateImageHandler: createGenerationHandler(parts, imageGeneration),
    generateVideoHandler: createGenerationHandler(parts, videoGeneration),
    cancelGenerationHandler: createCancelHandler(parts),
    withdrawGenerationHandler: createWithdrawHandler(parts),
    ...createStatusHandlers(parts),
    noteOrderlyEnd: recovery.noteOrderlyEnd,
    /** The number of running generations that could not be resumed after a restart. */
    countUnrecoverable: () =>
      jobs
        .listUnfinishedGenerationJobs()
        .filter((job) => !job.providerTaskId && active.isUnderWay(job)).length,
    ...createRecoverySweep(parts),
  };
}
