/*
 * Works out what can be chosen for a picture and brings a node's settings into line with it.
 * `getImageChoices` gathers models and options from the model id, the number of inputs and the
 * active models; `replaceImageModel` and `repairImageSettings` then compare that result with what
 * is set. They return the change, or undefined when there is none, and leave it to the caller to
 * apply it.
 */
import { isMorlavexManagedMediaModel } from '../../../shared/morlavex-managed-models.ts';
import { findImageModel, IMAGE_MODELS, type ImageModelEntry } from '../../../shared/providers.ts';
import {
  getModelExtraCapabilities,
  type ModelExtraCapabilities,
} from '../../generation/model-capabilities.ts';
import { clampSettingsToModel, type ModelSettings } from '../../generation/model-settings.ts';
import {
  findClosestAspectRatioOption,
  findOptionIgnoringCase,
  snapOption,
} from '../../generation/options.ts';
import { parseAspectRatio } from '../model/aspect-ratio.ts';

export const VARIATION_OPTIONS = [1, 2, 4] as const;

/** For models that name no ratios of their own. */
const IMAGE_ASPECT_FALLBACK = [
  'Auto',
  '1:1',
  '9:16',
  '16:9',
  '3:4',
  '4:3',
  '3:2',
  '2:3',
  '5:4',
  '4:5',
  '21:9',
];

/**
 * Counts only for models that don't say whether they support variations; a stated false wins over
 * this list.
 */
const PROVIDERS_WITH_VARIATIONS = ['google', 'openai', 'xai', 'runware', 'openrouter'];

/** Everything that can be chosen for a picture right now. */
export interface ImageChoices {
  /** The models that take the node's inputs. */
  models: readonly ImageModelEntry[];
  /**
   * Looked up by id alone, so it may be missing from `models`, which leaves out inactive models
   * and those that can't take the inputs.
   */
  model: ImageModelEntry | undefined;
  aspectRatios: readonly string[];
  resolutions: readonly string[];
  qualities: readonly string[];
  hasVariations: boolean;
  hasTransparency: boolean;
  extra: ModelExtraCapabilities;
}

/**
 * A model is active if its id or one of its aliases is in `activeModelIds`.
 */
export function getImageChoices(
  modelId: string | undefined,
  inputCount: number,
  activeModelIds: ReadonlySet<string>,
): ImageChoices {
  // If no model is found, the result is still complete: the fallback ratios, no resolutions or
  // qualities, and neither variations nor transparency.
  const model = findImageModel(modelId);
  return {
    models: IMAGE_MODELS.filter(
      (entry) =>
        [entry.id, ...(entry.aliases ?? [])].some((id) => activeModelIds.has(id)) &&
        takesInputs(entry, inputCount),
    ),
    model,
    aspectRatios: model?.aspectRatios.length ? model.aspectRatios : IMAGE_ASPECT_FALLBACK,
    resolutions: model?.resolutions ?? [],
    qualities: model?.qualities ?? [],
    hasVariations: model !== undefined && hasVariations(model, inputCount),
    hasTransparency: Boolean(model?.supportsTransparentBackground),
    extra: getModelExtraCapabilities(model?.id, model?.capabilityModelId),
  };
}

/**
 * With no inputs every model will do. A model that supports image-to-image but not several images
 * is offered for one input and drops out at the second.
 */
export function takesInputs(model: ImageModelEntry, inputCount: number) {
  if (inputCount === 0) return true;
  return inputCount === 1 ? model.supportsImageToImage : model.supportsMultiImage;
}

/**
 * The model named here offers variations only while nothing is connected.
 */
export const hasVariations = (model: ImageModelEntry, inputCount: number) =>
  (model.supportsVariations ?? PROVIDERS_WITH_VARIATIONS.includes(model.provider)) &&
  !(model.id === 'grok-imagine-image-2.0' && inputCount > 0);

/** The model that takes the place of one that can't be used here. */
export function replaceImageModel({ models, model }: ImageChoices) {
  // A managed model is kept even if it isn't in the list. Undefined means that nothing is to be
  // replaced, and also comes back when the list is empty.
  const isUsable = model && (models.includes(model) || isMorlavexManagedMediaModel(model.id));
  return isUsable ? undefined : models[0];
}

/** The settings for another model. */
export function settingsForImageModel(modelId: string, inputCount: number, current: ModelSettings) {
  // The count is set after clamping, so 1 wins over whatever the clamped settings hold.
  const settings = clampSettingsToModel(modelId, current);
  const model = findImageModel(modelId);
  return model && !hasVariations(model, inputCount) ? { ...settings, variationCount: 1 } : settings;
}

/** What has to change in the settings so that the model can take them; nothing when they are fine. */
export function repairImageSettings(
  settings: ModelSettings,
  choices: ImageChoices,
  inputRatio: number | undefined,
): ModelSettings | undefined {
  // The ratio is sought in steps: the same option in any letter case, then the one closest to the
  // set ratio or, if that can't be parsed, to the input's ratio. The first option is handed over
  // as the fallback. A quality that isn't offered becomes the first one, or undefined if there are
  // none.
  const { aspectRatios, resolutions, qualities } = choices;
  const repaired: ModelSettings = {
    aspectRatio:
      findOptionIgnoringCase(settings.aspectRatio, aspectRatios) ??
      findClosestAspectRatioOption(
        parseAspectRatio(settings.aspectRatio) ?? inputRatio,
        aspectRatios,
        aspectRatios[0] ?? 'Auto',
      ),
    resolution:
      resolutions.length > 0 && settings.resolution
        ? snapOption(settings.resolution, resolutions)
        : settings.resolution,
    imageQuality: findOptionIgnoringCase(settings.imageQuality, qualities) ?? qualities[0],
    transparentBackground: choices.hasTransparency ? settings.transparentBackground : undefined,
    variationCount: choices.hasVariations ? settings.variationCount : 1,
  };
  // Keeps just the settings that differ: if only a count of 4 had to become 1, the patch is `{
  // variationCount: 1 }`. A setting to be cleared stays in it as a key with the value undefined.
  const changed = Object.entries(repaired).filter(
    ([name, value]) => settings[name as keyof ModelSettings] !== value,
  );
  // Undefined instead of an empty object tells the caller that there is nothing to write.
  return changed.length > 0 ? Object.fromEntries(changed) : undefined;
}
