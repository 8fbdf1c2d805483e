/*
 * Narrows the catalogue of offered models to what the person's settings allow, and turns each
 * remaining entry into the plain form agents read. A model must pass two tests, being enabled and
 * having a connected provider, before it is adapted and described. The raw lists of enabled ids
 * and providers go along unfiltered.
 */
import type {
  CanvasCapabilities,
  ImageCapability,
  VideoCapability,
} from '../../shared/agent/canvas-context.ts';
import { withoutUndefined } from '../../shared/fields.ts';
import { offerImageModel, offerVideoModel } from '../../shared/models/offered-model.ts';
import {
  type ImageModelEntry,
  OFFERED_IMAGE_MODELS,
  OFFERED_VIDEO_MODELS,
  type VideoModelEntry,
} from '../../shared/providers.ts';
import { NodeType } from '../../shared/workflow-node.ts';

/**
 * `enabledModels` may hold names whose provider isn't connected. Neither list has to be narrowed
 * by the caller.
 */
interface UsableModels {
  enabledModels: Iterable<string>;
  validatedProviderIds: readonly string[];
}

/** The models that agents can use: those that are enabled and whose provider is connected. */
export function buildCanvasCapabilities({
  enabledModels,
  validatedProviderIds,
}: UsableModels): CanvasCapabilities {
  // An iterable may allow only one pass, so it is read once here. The set then serves both the
  // lookups and the list of ids, and removes duplicates.
  const enabled = new Set(enabledModels);
  const isPaid = ({ provider }: { provider: string }) => validatedProviderIds.includes(provider);
  // A video model counts as enabled under its id or under one of its aliases, whereas an image
  // model is looked up by its id alone.
  const isEnabled = ({ id, aliases = [] }: VideoModelEntry) =>
    [id, ...aliases].some((name) => enabled.has(name));
  return {
    imageModels: OFFERED_IMAGE_MODELS.filter((model) => enabled.has(model.id) && isPaid(model))
      .map(offerImageModel)
      .map(describeImageModel),
    videoModels: OFFERED_VIDEO_MODELS.filter((model) => isEnabled(model) && isPaid(model))
      .map(offerVideoModel)
      .map(describeVideoModel),
    enabledModelIds: [...enabled],
    validatedProviderIds: [...validatedProviderIds],
    supportedNodeTypes: Object.values(NodeType),
  };
}

/**
 * The fields are picked one by one, so a new field of the catalogue stays unknown to agents until
 * it is added here.
 */
const describeImageModel = (model: ImageModelEntry): ImageCapability =>
  withoutUndefined({
    id: model.id,
    name: model.name,
    provider: model.provider,
    aliases: model.aliases,
    kind: 'image',
    supportsImageToImage: model.supportsImageToImage,
    supportsMultiImage: model.supportsMultiImage,
    aspectRatios: model.aspectRatios,
    resolutions: model.resolutions,
    recommended: model.recommended,
  });

/**
 * Besides the limit for each kind of reference there is one for their total, and both have to
 * reach the agent.
 */
const describeVideoModel = (model: VideoModelEntry): VideoCapability =>
  withoutUndefined({
    id: model.id,
    name: model.name,
    provider: model.provider,
    aliases: model.aliases,
    kind: 'video',
    supportsTextToVideo: model.supportsTextToVideo,
    supportsImageToVideo: model.supportsImageToVideo,
    supportsMultiImage: model.supportsMultiImage,
    supportsReferenceImages: model.supportsReferenceImages,
    maxReferenceImages: model.maxReferenceImages,
    supportsReferenceVideos: model.supportsReferenceVideos,
    maxReferenceVideos: model.maxReferenceVideos,
    supportsReferenceAudios: model.supportsReferenceAudios,
    maxReferenceAudios: model.maxReferenceAudios,
    maxTotalReferences: model.maxTotalReferences,
    supportsVideoExtend: model.supportsVideoExtend,
    supportsVideoEdit: model.supportsVideoEdit,
    aspectRatios: model.aspectRatios,
    resolutions: model.resolutions,
    durations: model.durations,
  });
