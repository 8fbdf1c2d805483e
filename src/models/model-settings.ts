import { MORLAVEX_PROVIDER_ID } from '../../shared/morlavex-managed-models.ts';
import { findOptionIgnoringCase } from '../../shared/options.ts';
import {
  findImageModel,
  findVideoModel,
  type ImageModelEntry,
  type VideoModelEntry,
} from '../../shared/providers.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { getModelExtraCapabilities } from './model-capabilities.ts';
import {
  getModelSettingsMemory,
  rememberLastModelForType,
  rememberModelSettings,
} from './model-memory.ts';
import { snapNumberOption, snapOption } from './options.ts';

const SETTINGS = [
  'aspectRatio',
  'resolution',
  'imageQuality',
  'transparentBackground',
  'videoDuration',
  'generateAudio',
  'variationCount',
  'grokImagineMode',
  'webSearch',
  'autoCrop',
  'thinkingLevel',
  'klingReferenceMode',
  'klingFaceIntensity',
  'klingSubjectIntensity',
] as const;

export type ModelSettings = Partial<Pick<WorkflowNode, (typeof SETTINGS)[number]>>;

export const pickModelSettings = (node: ModelSettings): ModelSettings =>
  Object.fromEntries(
    SETTINGS.filter((name) => node[name] !== undefined).map((name) => [name, node[name]]),
  );

export type CatalogModel = ImageModelEntry | VideoModelEntry;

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
 * The id that a request names. Most other names of a model are known to this page alone; for a clip
 * made with a key of one's own they may stand for a variant of the model.
 */
export function getRequestedModelId(node: Parameters<typeof getNodeModelId>[0]) {
  const modelId = getNodeModelId(node);
  const model = findCatalogModel(modelId);
  const mayBeVariant = model && isVideoModel(model) && model.provider !== MORLAVEX_PROVIDER_ID;
  return model && !mayBeVariant ? model.id : modelId;
}

export const MINIMAX_H3_MAX_RESOLUTIONS = ['480P', '768P'];

export function getModelResolutions(model: CatalogModel | undefined, modelId: string) {
  return modelId.toLowerCase().includes('minimax-h3-max')
    ? MINIMAX_H3_MAX_RESOLUTIONS
    : (model?.resolutions ?? []);
}

/** The settings as the model can take them: snapped to its options, or dropped. */
export function clampSettingsToModel(modelId: string, settings: ModelSettings): ModelSettings {
  const model = findCatalogModel(modelId);
  if (!model) return settings;
  const video = isVideoModel(model) ? model : undefined;
  const image = isVideoModel(model) ? undefined : model;
  const extra = getModelExtraCapabilities(model.id);
  return {
    ...settings,
    aspectRatio: snapOption(settings.aspectRatio, model.aspectRatios),
    resolution: snapOption(
      settings.resolution,
      video ? getModelResolutions(video, modelId) : model.resolutions,
    ),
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
  };
}

/** Like `clampSettingsToModel`, but leaves alone what the settings don't mention. */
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

/** What a new node of the model starts with: its first options, then what was last used with it. */
export function getModelDefaultSettings(modelId: string): ModelSettings {
  const model = findCatalogModel(modelId);
  const remembered = getModelSettingsMemory(modelId) ?? {};
  if (!model) return remembered;
  const extra = getModelExtraCapabilities(model.id);
  const first = {
    aspectRatio: model.aspectRatios[0],
    resolution: model.resolutions[0],
    ...(isVideoModel(model)
      ? {
          videoDuration: model.durations[0],
          ...(model.supportsAudio && { generateAudio: true }),
        }
      : {
          imageQuality: model.qualities?.[0],
          variationCount: 1,
          ...(model.supportsTransparentBackground && { transparentBackground: false }),
        }),
    ...(extra.webSearch && { webSearch: false }),
    ...(extra.autoCrop && { autoCrop: true }),
    thinkingLevel: extra.thinkingLevels?.[0],
  };
  return snapPresentSettings(modelId, { ...first, ...remembered });
}

/** Another model keeps the variant of the one before it, where it has such a variant. */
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

/** The next new node starts where this one is now; nobody chose how large a style is. */
export function rememberNodeModelSettings(node: WorkflowNode) {
  const modelId = getNodeModelId(node);
  if (!modelId || node.type === 'Style') return;
  rememberLastModelForType(node.type, modelId);
  rememberModelSettings(modelId, snapPresentSettings(modelId, pickModelSettings(node)));
}
