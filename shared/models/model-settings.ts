import { getModelExtraCapabilities } from '../catalog/model-capabilities.ts';
import type { AllSettings, ModelSettings } from '../generation-settings.ts';
import { MORLAVEX_PROVIDER_ID } from '../morlavex-managed-models.ts';
import { findOptionIgnoringCase } from '../options.ts';
import {
  findImageModel,
  findVideoModel,
  type ImageModelEntry,
  type VideoModelEntry,
} from '../providers.ts';
import type { WorkflowNode } from '../workflow-node.ts';
import { snapNumberOption, snapOption } from './nearest-option.ts';

export type CatalogModel = ImageModelEntry | VideoModelEntry;

/** A setting that the inputs leave only one value, with the reason. */
export interface Locked<Value> {
  value: Value;
  reason: string;
}

export const findCatalogModel = (modelId: string | undefined): CatalogModel | undefined =>
  modelId?.trim() ? (findImageModel(modelId) ?? findVideoModel(modelId)) : undefined;

export const isVideoModel = (model: CatalogModel): model is VideoModelEntry => 'durations' in model;

/** The model that a node generates with. */
export function getNodeModelId(
  node: Pick<WorkflowNode, 'type' | 'model' | 'imageModel' | 'videoModel'>,
) {
  if (node.type === 'Video') return node.videoModel || node.model;
  const isPicture = node.type === 'Image' || node.type === 'Style';
  return (isPicture && node.imageModel) || node.model;
}

/**
 * The model id for a request. Aliases are replaced by the model's id, except for video models of
 * outside providers, where an alias can mean a variant of the model.
 */
export function getRequestedModelId(node: Parameters<typeof getNodeModelId>[0]) {
  const modelId = getNodeModelId(node);
  const model = findCatalogModel(modelId);
  const mayBeVariant = model && isVideoModel(model) && model.provider !== MORLAVEX_PROVIDER_ID;
  return model && !mayBeVariant ? model.id : modelId;
}

/** The settings adapted to the model: set to its nearest options, or removed if it has none. */
export function clampSettingsToModel(modelId: string, settings: ModelSettings): ModelSettings {
  const model = findCatalogModel(modelId);
  if (!model) return settings;
  const video = isVideoModel(model) ? model : undefined;
  const image = isVideoModel(model) ? undefined : model;
  const extra = getModelExtraCapabilities(model.id);
  return {
    aspectRatio: snapOption(settings.aspectRatio, model.aspectRatios),
    resolution: snapOption(settings.resolution, model.resolutions),
    imageQuality:
      findOptionIgnoringCase(settings.imageQuality, image?.qualities) ?? image?.qualities?.[0],
    transparentBackground: image?.supportsTransparentBackground
      ? settings.transparentBackground
      : undefined,
    videoDuration: snapNumberOption(settings.videoDuration, video?.durations),
    generateAudio: video?.supportsAudio ? settings.generateAudio : undefined,
    webSearch: extra.webSearch && settings.webSearch,
    autoCrop: extra.autoCrop && settings.autoCrop,
    thinkingLevel: extra.thinkingLevels?.find((level) => level === settings.thinkingLevel),
    variationCount: settings.variationCount,
    grokImagineMode: settings.grokImagineMode,
    klingReferenceMode: settings.klingReferenceMode,
    klingFaceIntensity: settings.klingFaceIntensity,
    klingSubjectIntensity: settings.klingSubjectIntensity,
  } satisfies AllSettings;
}

/** Like `clampSettingsToModel`, but adds no settings that weren't there. */
export function snapPresentSettings(modelId: string, settings: ModelSettings): ModelSettings {
  const model = findCatalogModel(modelId);
  if (!model) return settings;
  const snapped = clampSettingsToModel(modelId, settings);
  const present = Object.keys(settings).filter(
    (name) => name !== 'generateAudio' && (name !== 'videoDuration' || isVideoModel(model)),
  );
  return {
    ...settings,
    ...Object.fromEntries(present.map((name) => [name, snapped[name as keyof ModelSettings]])),
  };
}

/** The default settings of a model: the first of its options. */
export function getFirstSettings(modelId: string): ModelSettings {
  const model = findCatalogModel(modelId);
  if (!model) return {};
  const video = isVideoModel(model) ? model : undefined;
  const image = isVideoModel(model) ? undefined : model;
  const extra = getModelExtraCapabilities(model.id);
  return {
    aspectRatio: model.aspectRatios[0],
    resolution: model.resolutions[0],
    imageQuality: image?.qualities?.[0],
    transparentBackground: image?.supportsTransparentBackground && false,
    videoDuration: video?.durations[0],
    generateAudio: video?.supportsAudio,
    variationCount: image && 1,
    webSearch: extra.webSearch && false,
    autoCrop: extra.autoCrop,
    thinkingLevel: extra.thinkingLevels?.[0],
    grokImagineMode: undefined,
    klingReferenceMode: undefined,
    klingFaceIntensity: undefined,
    klingSubjectIntensity: undefined,
  } satisfies AllSettings;
}

/** The id of the next model, in the same variant as the previous one if it has that variant. */
export function switchModelKeepingVariant(previousId: string | undefined, nextId: string) {
  const next = findCatalogModel(nextId);
  if (!next) return nextId;
  const previous = previousId?.trim().toLowerCase() ?? '';
  const before = findCatalogModel(previous);
  if (!before || before.id === previous) return next.id;
  const suffix = previous.startsWith(before.id)
    ? previous.slice(before.id.length)
    : ['-max', '-prime'].find((variant) => previous.endsWith(variant));
  if (!suffix) return next.id;
  return (
    next.aliases?.find((alias) => alias === next.id + suffix) ??
    next.aliases?.find((alias) => alias.endsWith(suffix)) ??
    next.id
  );
}
