import { Failure } from '../../../shared/failure.ts';
import { getGeminiOmniPreviousInteractionId } from '../gemini/index.ts';
import type { ProviderGeneration } from '../provider-adapter.ts';
import { type GenerationRun, textOf } from './handler.ts';
import {
  normalizeProviderGenerationMetadata,
  readProviderGenerationForLibraryVideo,
} from './provider-generation.ts';

/** The video that a request edits, extends, enhances or takes its motion from. */
export interface SourceVideo {
  address?: string;
  /** How it came about. */
  generation?: ProviderGeneration;
  draftId?: string;
  /** The provider goes on from what it keeps of the video itself. */
  isKeptByProvider: boolean;
}

export function findSourceVideo(run: GenerationRun): SourceVideo {
  const { body, modelId, settings } = run;
  const address = textOf(body.motionReferenceUrl);
  const generation =
    normalizeProviderGenerationMetadata(body.motionReferenceProviderGeneration) ??
    readProviderGenerationForLibraryVideo(address, settings.VIDEOS_DIR);
  const draftId = body.videoMode === 'draft-enhance' ? requireDraft(run, generation) : undefined;
  const continuesInteraction =
    modelId === 'gemini-omni' &&
    body.videoMode === 'video-edit' &&
    getGeminiOmniPreviousInteractionId(generation) !== undefined;
  const isKeptByProvider = continuesInteraction || draftId !== undefined;
  return { address, generation, draftId, isKeptByProvider };
}

function requireDraft({ providerId, modelId }: GenerationRun, source?: ProviderGeneration) {
  const isMatching = source?.providerId === providerId && source.modelId === `${modelId}-draft`;
  if (isMatching && source.draftId) return source.draftId;
  throw new Failure('Draft Enhance requires the matching completed FLUX 3 Draft generation.', {
    statusCode: 400,
  });
}
