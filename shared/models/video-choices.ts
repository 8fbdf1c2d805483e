import { isModelWebSearchAvailable } from '../catalog/model-capabilities.ts';
import { getWithheldOptions } from '../catalog/withheld-options.ts';
import { type AllSettings, changedSettings, type ModelSettings } from '../generation-settings.ts';
import { isMorlavexManagedMediaModel, MORLAVEX_PROVIDER_ID } from '../morlavex-managed-models.ts';
import {
  exceedsReferenceLimits,
  findVideoModel,
  getVideoReferenceImageLimit,
  isEndedModel,
  isFrameOnlyMinimaxH3Max,
  VIDEO_MODELS,
  type VideoModelEntry,
} from '../providers.ts';
import { clampSettingsToModel, type Locked } from './model-settings.ts';
import {
  findClosestAspectRatioOption,
  findCoveringSize,
  repairAspectRatio,
  snapNumberOption,
  snapOption,
} from './nearest-option.ts';
import type { NodeFeed } from './node-feed.ts';
import { classifyInputNodes, isMotionControlModel, type VideoSetup } from './video-mode.ts';

/** A faster variant of a model, which is ordered by its alias. */
interface FastMode {
  name: string;
  testId: string;
  alias: string;
}

/** The options that a model offers for clips. An empty list means that there is no such setting. */
export interface VideoOptions {
  model: VideoModelEntry | undefined;
  resolutions: readonly string[];
  lockedResolution?: Locked<string>;
  aspectRatios: readonly string[];
  lockedRatio?: Locked<string>;
  durations: readonly number[];
  lockedDuration?: Locked<number>;
  fastMode?: FastMode;
  hasAudio: boolean;
  hasWebSearch: boolean;
  needsCharacter: boolean;
}

export interface VideoChoices extends VideoOptions {
  /** The models that can use the node's inputs. */
  models: readonly VideoModelEntry[];
}

interface AskedModel {
  modelId?: string;
  resolution?: string;
}

export function getVideoOptions(
  { modelId, resolution }: AskedModel,
  { ratio, lines, ...setup }: NodeFeed,
): VideoOptions {
  const model = findVideoModel(modelId);
  const options = {
    model,
    hasAudio: model?.supportsAudio === true,
    hasWebSearch: isModelWebSearchAvailable(model?.id, setup.mode),
    fastMode: model && findFastMode(model, setup),
    needsCharacter: false,
  };
  const controlsMotion = setup.mode === 'reference' && isMotionControlModel(model?.id);
  if (controlsMotion || setup.mode === 'video-edit') {
    const { imageInputCount } = classifyInputNodes(
      setup.inputs.filter(({ isAwaited }) => !isAwaited),
    );
    const needsCharacter = controlsMotion && imageInputCount === 0;
    const lockedResolution = controlsMotion ? undefined : sizeOfEdit(model, lines);
    const none = { resolutions: [], aspectRatios: [], durations: [] };
    return { ...options, ...none, needsCharacter, lockedResolution };
  }
  return {
    ...options,
    resolutions: resolutionsOf(model, setup),
    ...ratiosOf(model, setup, ratio),
    ...durationsOf(model, setup, resolution),
  };
}

export function getVideoChoices(
  asked: AskedModel,
  feed: NodeFeed,
  activeModelIds: ReadonlySet<string>,
): VideoChoices {
  const options = getVideoOptions(asked, feed);
  const isActive = ({ id, aliases = [] }: VideoModelEntry) =>
    [id, ...aliases].some((name) => activeModelIds.has(name));
  return {
    ...options,
    models: VIDEO_MODELS.filter((entry) => {
      const isCurrent = entry === options.model;
      if (feed.mode === 'draft-enhance') return isCurrent;
      const isThere = isActive(entry) && (isCurrent || !isEndedModel(entry));
      return isThere && canMakeVideo(entry, feed, isCurrent);
    }),
  };
}

/** Models whose service takes no end frame, although their entries say so. */
const TAKES_NO_FRAMES = ['pika-veo-3-1', 'pika-veo-3-1-fast'];

/** Whether the model can make a clip from these inputs. */
export function canMakeVideo(
  model: VideoModelEntry,
  { mode, inputs }: VideoSetup,
  isCurrent = false,
): boolean {
  const {
    imageInputCount: images,
    videoInputCount: videos,
    audioInputCount: audios,
  } = classifyInputNodes(inputs);
  if (isMotionControlModel(model.id)) {
    const hasCharacter = images === 1 || (images === 0 && isCurrent);
    return mode === 'reference' && videos === 1 && audios === 0 && hasCharacter;
  }
  switch (mode) {
    case 'draft-enhance':
      return isCurrent;
    case 'text-to-video':
      return model.supportsTextToVideo;
    case 'frame-to-frame':
      return model.supportsMultiImage && !TAKES_NO_FRAMES.includes(model.id);
    case 'video-edit':
      return model.supportsVideoEdit === true && !isFrameOnlyMinimaxH3Max(model.id);
    case 'reference':
      return !exceedsReferenceLimits(model.id, { images, videos, audios });
    default:
      return model.supportsImageToVideo;
  }
}

/** The seconds of a reference clip that Google's services take. The rest is cut off. */
export const LONGEST_REFERENCE_CLIP = 3;
const CUTTING_PROVIDERS = ['google', 'google-vertex', MORLAVEX_PROVIDER_ID];

/** Whether only the beginning of a reference clip is sent. */
export const cutsReferenceClips = (modelId: string, { mode, inputs }: VideoSetup) =>
  mode === 'reference' &&
  classifyInputNodes(inputs).videoInputCount > 0 &&
  CUTTING_PROVIDERS.includes(findVideoModel(modelId)?.provider ?? '');

/**
 * Whether a variant takes no references in a mode that needs them. Some fast variants take only frames.
 */
export const lacksReferences = (variantId: string, { mode }: Pick<VideoSetup, 'mode'>) =>
  (mode === 'reference' || mode === 'video-edit') && getVideoReferenceImageLimit(variantId) === 0;

const FAST_MODES = [
  { ending: '-wan-3-prime', name: 'WAN 3.0', testId: 'node-wan-3-fast-toggle' },
  {
    ending: '-minimax-h3-max-turbo',
    name: 'MiniMax H3 Max',
    testId: 'node-minimax-h3-max-fast-toggle',
  },
];

export const isFastVariant = (modelId: string) =>
  FAST_MODES.some(({ ending }) => modelId.endsWith(ending));

function findFastMode({ aliases = [] }: VideoModelEntry, setup: VideoSetup): FastMode | undefined {
  for (const { ending, ...names } of FAST_MODES) {
    const alias = aliases.find((name) => name.endsWith(ending));
    if (alias && !lacksReferences(alias, setup)) return { ...names, alias };
  }
  return undefined;
}

const startsFromPicture = ({ mode }: VideoSetup) =>
  mode === 'image-to-video' || mode === 'frame-to-frame';

/** Models that take the size or the aspect ratio from their inputs and accept no setting for it. */
const SIZED_BY_PICTURE = ['runware-flux-3-video', 'runware-flux-3-video-draft'];
const SHAPED_BY_PICTURE = [
  'pika-kling-3-turbo',
  'pika-kling-3-standard',
  'pika-minimax-h3',
  'kie-kling-3-turbo',
  'runware-kling-3-turbo',
  'runware-kling-3-standard',
];
/** Models that accept an aspect ratio beside a start frame, but make the clip in that of the frame. */
const SHAPED_BY_FRAME = ['kie-kling-3.0', 'openrouter-kling-3-std'];
const SHAPED_BY_REFERENCES = ['runware-wan-3'];
const GROK_WITHOUT_LARGE_REFERENCES = ['grok-imagine-video-1.5', 'runware-grok-imagine-video-1-5'];

function resolutionsOf(model: VideoModelEntry | undefined, setup: VideoSetup) {
  const { mode } = setup;
  const id = model?.id ?? '';
  if (SIZED_BY_PICTURE.includes(id) && startsFromPicture(setup)) return [];
  const offered = model?.resolutions ?? [];
  const isLimited = mode === 'reference' && GROK_WITHOUT_LARGE_REFERENCES.includes(id);
  return isLimited ? offered.filter((resolution) => resolution !== '1080p') : offered;
}

function ratiosOf(
  model: VideoModelEntry | undefined,
  setup: VideoSetup,
  inputRatio: number | undefined,
): Pick<VideoOptions, 'aspectRatios' | 'lockedRatio'> {
  const aspectRatios = model?.aspectRatios ?? [];
  const nearest = () =>
    findClosestAspectRatioOption(inputRatio, aspectRatios, aspectRatios[0] ?? '16:9');
  const lock = (reason: string, value = nearest()) => ({
    aspectRatios,
    lockedRatio: { value, reason },
  });
  switch (findShaper(model, setup, inputRatio)) {
    case 'person':
      return { aspectRatios };
    case 'service':
      return { aspectRatios: [] };
    case 'reference mode':
      return lock('Aspect ratio locked to 16:9 for reference mode', '16:9');
    case 'input':
      return lock('Aspect ratio follows the connected input for this Runware mode');
    case 'start frame':
      return lock('Aspect ratio follows the start frame');
    case 'clip':
      return lock('Aspect ratio follows the clip that goes on');
  }
}

/** What decides the shape of the clip. */
function findShaper(
  model: VideoModelEntry | undefined,
  setup: VideoSetup,
  inputRatio: number | undefined,
) {
  const id = model?.id ?? '';
  const followsInput = model?.locksAspectRatioToInput || model?.provider === 'runware';
  if (startsFromPicture(setup)) {
    if (SHAPED_BY_PICTURE.includes(id)) return 'service';
    if (followsInput) return 'input';
    if (SHAPED_BY_FRAME.includes(id)) return 'start frame';
  }
  if (setup.mode === 'reference') {
    if (id === 'kie-veo3-fast' || id === 'kie-veo3-lite') return 'reference mode';
    return SHAPED_BY_REFERENCES.includes(id) ? 'service' : 'person';
  }
  const isExtended =
    setup.mode === 'extend' && (model?.supportsVideoExtend || inputRatio !== undefined);
  if (!isExtended) return 'person';
  // Some models make a new clip from the last frame, in the nearest of their aspect ratios.
  const keepsShape =
    model?.supportsVideoExtend ||
    followsInput ||
    !model?.aspectRatios?.length ||
    SHAPED_BY_PICTURE.includes(id);
  return keepsShape ? 'service' : 'clip';
}

/** Pika's service decides the size of these edits itself. */
const EDITED_IN_ANY_SIZE = ['pika-gemini-omni-flash'];

function sizeOfEdit(
  model: VideoModelEntry | undefined,
  lines: number | undefined,
): Locked<string> | undefined {
  if (!model || !lines || EDITED_IN_ANY_SIZE.includes(model.id)) return undefined;
  const value = findCoveringSize(lines, model.resolutions);
  return value ? { value, reason: 'Resolution follows the clip that is edited' } : undefined;
}

/** Whether Google itself makes the clip, or the Morlavex account has it made there. */
const isGoogleVeo = ({ provider, id, capabilityModelId }: VideoModelEntry) =>
  (['google', 'google-vertex'].includes(provider) && /^(?:vertex-)?veo-/.test(id)) ||
  capabilityModelId?.startsWith('veo-') === true;

/** The resolutions that Veo offers only for its longest clips. */
const LARGE = ['1080p', '4k'];

function durationsOf(
  model: VideoModelEntry | undefined,
  { mode }: VideoSetup,
  resolution = '',
): Pick<VideoOptions, 'durations' | 'lockedDuration'> {
  if (!model) return { durations: [5] };
  const { durations: withheld = [] } = getWithheldOptions(model.id);
  const durations = model.durations.filter((length) => !withheld.includes(length));
  // From references, Veo makes only its longest clips, through other services too.
  if (mode === 'reference' && model.id.includes('veo-3')) {
    const reason = 'Duration locked to 8s for reference mode';
    return { durations: [8], lockedDuration: { value: 8, reason } };
  }
  if (!isGoogleVeo(model)) return { durations };
  const needsAll = mode === 'frame-to-frame' || LARGE.includes(resolution.toLowerCase());
  return { durations: needsAll ? [8] : durations };
}

const PREFERRED_MODELS = ['morlavex-gemini-omni', 'morlavex-gemini-omni-1.1'];

/**
 * The replacement for a model that can't be used. Undefined if it can. A managed model stays even when
 * it is switched off, unless it can't use all inputs.
 */
export function replaceVideoModel({ models, model }: VideoChoices, setup: VideoSetup) {
  const isUsable =
    model &&
    (models.includes(model) ||
      (isMorlavexManagedMediaModel(model.id) && canMakeVideo(model, setup, true)));
  if (isUsable) return undefined;
  return models.find(({ id }) => PREFERRED_MODELS.includes(id)) ?? models[0];
}

/** The settings after a change to this model. */
export function settingsForVideoModel(modelId: string, current: ModelSettings): ModelSettings {
  const { generateAudio } = current;
  return {
    ...clampSettingsToModel(modelId, current),
    grokImagineMode: undefined,
    generateAudio: findVideoModel(modelId)?.supportsAudio ? generateAudio !== false : undefined,
  };
}

/** The settings that must change to fit the model. Undefined if all of them fit. */
export function repairVideoSettings(
  settings: ModelSettings,
  choices: VideoOptions,
  inputRatio: number | undefined,
): ModelSettings | undefined {
  const { resolutions, aspectRatios, durations, lockedRatio, lockedDuration } = choices;
  const { resolution, aspectRatio, videoDuration } = settings;
  const repaired: AllSettings<'video'> = {
    resolution: resolutions.length > 0 ? snapOption(resolution, resolutions) : resolution,
    aspectRatio: lockedRatio?.value ?? repairAspectRatio(aspectRatio, aspectRatios, inputRatio),
    videoDuration:
      lockedDuration?.value ??
      (durations.length > 0 ? snapNumberOption(videoDuration, durations) : videoDuration),
    generateAudio: choices.hasAudio ? settings.generateAudio : undefined,
    webSearch: choices.hasWebSearch ? settings.webSearch : undefined,
    grokImagineMode: settings.grokImagineMode,
    autoCrop: settings.autoCrop,
  };
  return changedSettings(settings, repaired);
}
