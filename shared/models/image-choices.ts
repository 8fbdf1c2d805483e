/*
 * Works out what a picture model offers for a given number of inputs, and fits a node's settings
 * to it. The options come from the catalog, less the withheld ones, and the choices add the models
 * that could be used instead. Styles take the same path and are narrowed at the end. The repair
 * functions take these results and return only what has to change, so undefined means that nothing
 * is to be done. No function changes its arguments.
 */
import {
  getModelExtraCapabilities,
  type ModelExtraCapabilities,
} from '../catalog/model-capabilities.ts';
import { getWithheldOptions } from '../catalog/withheld-options.ts';
import { type AllSettings, changedSettings, type ModelSettings } from '../generation-settings.ts';
import { isMorlavexManagedMediaModel, MANAGED_EDIT_SIZES } from '../morlavex-managed-models.ts';
import { findOptionIgnoringCase } from '../options.ts';
import { findImageModel, IMAGE_MODELS, type ImageModelEntry, isEndedModel } from '../providers.ts';
import { clampSettingsToModel, type Locked } from './model-settings.ts';
import { repairAspectRatio, snapOption } from './nearest-option.ts';

export const VARIATION_OPTIONS = [1, 2, 4] as const;

/**
 * Used only for models whose entry doesn't say whether they support variations.
 */
const PROVIDERS_WITH_VARIATIONS = ['google', 'openai', 'xai', 'runware', 'openrouter'];

/** The options that a model offers for pictures. An empty list means that there is no such setting. */
export interface ImageOptions {
  model: ImageModelEntry | undefined;
  aspectRatios: readonly string[];
  resolutions: readonly string[];
  /**
   * Set only together with an empty list of resolutions: there is nothing to choose, but the value
   * and its reason can be shown.
   */
  lockedResolution?: Locked<string>;
  qualities: readonly string[];
  hasVariations: boolean;
  hasTransparency: boolean;
  extra: ModelExtraCapabilities;
}

export interface ImageChoices extends ImageOptions {
  /** The models that can use the node's inputs. */
  models: readonly ImageModelEntry[];
}

/**
 * For an unknown model, the lists are empty and both flags are false.
 */
export function getImageOptions(modelId: string | undefined, inputCount: number): ImageOptions {
  const model = findImageModel(modelId);
  return {
    model,
    ...sizesOf(model, inputCount),
    qualities: model?.qualities ?? [],
    hasVariations: model !== undefined && hasVariations(model, inputCount),
    hasTransparency:
      model?.supportsTransparentBackground === true &&
      !getWithheldOptions(model.id).transparentBackground,
    extra: getModelExtraCapabilities(model?.id),
  };
}

/**
 * A model counts as active if its id or one of its aliases is. A model that has ended is offered
 * only while it is the current one, and it must still be active and take the inputs.
 */
export const getImageChoices = (
  modelId: string | undefined,
  inputCount: number,
  activeModelIds: ReadonlySet<string>,
): ImageChoices => {
  const options = getImageOptions(modelId, inputCount);
  return {
    ...options,
    models: IMAGE_MODELS.filter(
      (entry) =>
        [entry.id, ...(entry.aliases ?? [])].some((id) => activeModelIds.has(id)) &&
        (entry === options.model || !isEndedModel(entry)) &&
        takesInputs(entry, inputCount),
    ),
  };
};

/** Limits the options for a style, which is one square picture of moderate size. */
export function limitToStyle<Options extends ImageOptions>(options: Options): Options {
  // The nearest option to "1K" is taken, since a model may not offer exactly that. If there is
  // none, the list stays empty.
  const resolution = snapOption('1K', options.resolutions);
  return {
    ...options,
    aspectRatios: ['1:1'],
    resolutions: resolution ? [resolution] : [],
    hasVariations: false,
    hasTransparency: false,
    extra: { ...options.extra, webSearch: undefined },
  };
}

export const getStyleChoices = (...given: Parameters<typeof getImageChoices>) =>
  limitToStyle(getImageChoices(...given));

const SIZE_OF_MANAGED_EDITS: Locked<string> = {
  value: '1K',
  reason: 'With the Morlavex account, pictures made from others have this resolution',
};

/** The aspect ratios and resolutions. For edits, the managed gateway takes only some aspect ratios. */
function sizesOf(model: ImageModelEntry | undefined, inputCount: number) {
  const withheld = getWithheldOptions(model?.id);
  const aspectRatios = without(withheld.aspectRatios, model?.aspectRatios);
  const resolutions = without(withheld.resolutions, model?.resolutions);
  if (inputCount === 0 || !isMorlavexManagedMediaModel(model?.id)) {
    return { aspectRatios, resolutions };
  }
  // A ratio must pass both filters: not withheld, and a key of the table of edit sizes.
  return {
    aspectRatios: aspectRatios.filter((ratio) => ratio in MANAGED_EDIT_SIZES),
    resolutions: [],
    lockedResolution: SIZE_OF_MANAGED_EDITS,
  };
}

/**
 * The defaults turn a missing list into an empty one, so unknown models need no check of their
 * own.
 */
const without = (withheld: readonly string[] = [], options: readonly string[] = []) =>
  options.filter((option) => !withheld.includes(option));

export function takesInputs(model: ImageModelEntry, inputCount: number) {
  if (inputCount === 0) return true;
  return inputCount === 1 ? model.supportsImageToImage : model.supportsMultiImage;
}

/**
 * An explicit false in the entry wins over the provider list, because "??" only passes over null
 * and undefined. The one exception by id makes several pictures from a text alone, but not from
 * inputs.
 */
export const hasVariations = (model: ImageModelEntry, inputCount: number) =>
  (model.supportsVariations ?? PROVIDERS_WITH_VARIATIONS.includes(model.provider)) &&
  !(model.id === 'grok-imagine-image-2.0' && inputCount > 0);

/** The replacement for a model that can't be used. Undefined if it can. */
export function replaceImageModel({ models, model }: ImageChoices) {
  // Managed models stay even if they are missing from the list, for example when they aren't
  // active. An unknown model is replaced by the first one offered, if there is one.
  const isUsable = model && (models.includes(model) || isMorlavexManagedMediaModel(model.id));
  return isUsable ? undefined : models[0];
}

/** The settings after a change to this model. */
export function settingsForImageModel(modelId: string, inputCount: number, current: ModelSettings) {
  const settings = clampSettingsToModel(modelId, current);
  const model = findImageModel(modelId);
  // The count is set after the clamping, which passes it on unchanged.
  return model && !hasVariations(model, inputCount) ? { ...settings, variationCount: 1 } : settings;
}

/** The settings that must change to fit the model. Undefined if all of them fit. */
export function repairImageSettings(
  settings: ModelSettings,
  choices: ImageOptions,
  inputRatio: number | undefined,
): ModelSettings | undefined {
  // The options must belong to the model that the node will use, so a model that needs replacing
  // comes first. Settings that a model lacks become undefined, which removes them. A quality or
  // thinking level that isn't offered falls back to the first option: "best" becomes the first
  // quality in the list. The Kling settings are copied as they are.
  const { aspectRatios, resolutions, qualities, extra } = choices;
  const repaired: AllSettings<'image'> = {
    aspectRatio: repairAspectRatio(settings.aspectRatio, aspectRatios, inputRatio),
    resolution: snapOption(settings.resolution ?? 'Auto', resolutions) ?? settings.resolution,
    imageQuality: findOptionIgnoringCase(settings.imageQuality, qualities) ?? qualities[0],
    transparentBackground: choices.hasTransparency ? settings.transparentBackground : undefined,
    variationCount: choices.hasVariations ? settings.variationCount : 1,
    webSearch: extra.webSearch && settings.webSearch,
    thinkingLevel:
      extra.thinkingLevels?.find((level) => level === settings.thinkingLevel) ??
      extra.thinkingLevels?.[0],
    klingReferenceMode: settings.klingReferenceMode,
    klingFaceIntensity: settings.klingFaceIntensity,
    klingSubjectIntensity: settings.klingSubjectIntensity,
  };
  // Repairing the repaired settings again must give undefined. A new rule above has to keep to
  // this, so its result must be a value that it accepts itself.
  return changedSettings(settings, repaired);
}
