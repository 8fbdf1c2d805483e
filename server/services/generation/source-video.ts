/*
 * Finds the video that a request builds on and decides whether the provider still has it. The
 * details of the video's own generation come from the request or else from the library, and both
 * checks rest on them: one for a draft to enhance, one for an earlier interaction to continue.
 */
import { Failure } from '../../../shared/failure.ts';
import type { VideoGenerationRequest } from '../../../shared/generation-requests.ts';
import type { ProviderGeneration } from '../../../shared/workflow-node.ts';
import { getGeminiOmniPreviousInteractionId } from '../gemini/index.ts';
import {
  normalizeProviderGenerationMetadata,
  readProviderGenerationForLibraryVideo,
} from '../providers/provider-generation.ts';
import type { NodeRun } from './node-run.ts';

/** The video that a request edits, extends, enhances or takes the motion from. */
export interface SourceVideo {
  address?: string;
  /** The provider's details of the video's own generation. */
  generation?: ProviderGeneration;
  draftId?: string;
  /** Whether the provider still has the video, so that it needn't be sent. */
  isKeptByProvider: boolean;
}

type VideoRun = NodeRun<VideoGenerationRequest>;

export function findSourceVideo(run: VideoRun): SourceVideo {
  const { sent, modelId, settings } = run;
  const { motionReferenceUrl: address, videoMode } = sent;
  // Details sent with the request win. The library is read only if normalizing them gives nothing.
  const generation =
    normalizeProviderGenerationMetadata(sent.motionReferenceProviderGeneration) ??
    readProviderGenerationForLibraryVideo(address, settings.VIDEOS_DIR);
  const draftId = videoMode === 'draft-enhance' ? requireDraft(run, generation) : undefined;
  // Holds only for this model, in these two modes, and if the details name an earlier interaction.
  const continuesInteraction =
    modelId === 'gemini-omni' &&
    (videoMode === 'video-edit' || videoMode === 'extend') &&
    getGeminiOmniPreviousInteractionId(generation) !== undefined;
  const isKeptByProvider = continuesInteraction || draftId !== undefined;
  return { address, generation, draftId, isKeptByProvider };
}

/**
 * The source must come from the same provider and from the draft variant of the same model: a run
 * with model id "x" accepts only a source with "x-draft". A mismatch or a missing draft id ends
 * the request with a 400.
 */
function requireDraft({ providerId, modelId }: VideoRun, source?: ProviderGeneration) {
  const isMatching = source?.providerId === providerId && source.modelId === `${modelId}-draft`;
  if (isMatching && source.draftId) return source.draftId;
  throw new Failure('Draft Enhance requires the matching completed FLUX 3 Draft generation.', {
    statusCode: 400,
  });
}
