import { labelOfResolution } from '../catalog/resolution-labels.ts';
import { countWithNoun } from '../count.ts';
import type { ModelSettings, SettingOf } from '../generation-settings.ts';
import {
  getImageInputLimit,
  getVideoReferenceAudioLimit,
  getVideoReferenceImageLimit,
  getVideoReferenceTotalLimit,
  getVideoReferenceVideoLimit,
} from '../providers.ts';
import {
  getImageOptions,
  type ImageOptions,
  limitToStyle,
  repairImageSettings,
  takesInputs,
  VARIATION_OPTIONS,
} from './image-choices.ts';
import { type CatalogModel, findCatalogModel, isVideoModel } from './model-settings.ts';
import { feedFrom, type NodeFeed } from './node-feed.ts';
import {
  canMakeVideo,
  getVideoOptions,
  lacksReferences,
  repairVideoSettings,
  type VideoOptions,
} from './video-choices.ts';
import { classifyInputNodes, type ResolvedVideoMode } from './video-mode.ts';

/**
 * An order for a generation. The window, the backend, the assistant and outside agents all use these
 * functions to check one:
 *
 * - `getOrderOptions` returns the values that the service accepts.
 * - `getInheritedSettings` returns the settings that an edit or an extension takes from its source.
 * - `checkOrder` returns what must change before the order can be sent, each with a sentence.
 * - `completeSettings` adds missing settings, and `getSentSettings` leaves out those without a choice.
 *
 * Without a canvas, `feedFrom(['Image', 'Video'], 'reference')` creates the feed. Whether a model is
 * enabled and has a key isn't checked here.
 */
export interface Order {
  type: 'Image' | 'Style' | 'Video';
  /** The id of a model, or one of its aliases. */
  modelId: string;
  settings?: ModelSettings;
  /** The inputs. Without them, only the prompt counts. */
  feed?: NodeFeed;
}

interface OrderChange {
  what: 'model' | SettingOf;
  /** The nearest possible value. Undefined if the setting must be removed or another model is needed. */
  instead?: ModelSettings[SettingOf];
  reason: string;
  /** The setting is ignored, because the inputs determine it. A node can keep it. */
  hasNoEffect?: true;
}

/** The error message for a refused setting, with the value to use instead. */
export const describeRefusal = ({ what, instead, reason }: OrderChange) =>
  instead === undefined ? reason : `${reason} Use ${formatValue(what, instead)}.`;

const WORDS = feedFrom([]);

const imageOptionsOf = ({ type, modelId, feed = WORDS }: Order): ImageOptions => {
  const options = getImageOptions(modelId, feed.inputs.length);
  return type === 'Style' ? limitToStyle(options) : options;
};
const videoOptionsOf = ({ modelId, settings, feed = WORDS }: Order): VideoOptions =>
  getVideoOptions({ modelId, resolution: settings?.resolution }, feed);

interface NumberRange {
  least: number;
  most: number;
}

/** The possible values of a setting. An empty list means that it can't be chosen. */
export type Choices = readonly unknown[] | NumberRange;

const canBeChosen = (choices: Choices) => 'least' in choices || choices.length > 0;

/** The possible values of each setting: a list, or for free numbers their range. */
export function getOrderOptions(order: Order) {
  const isVideo = order.type === 'Video';
  const image = isVideo ? undefined : imageOptionsOf(order);
  const video = isVideo ? videoOptionsOf(order) : undefined;
  const { aspectRatios, resolutions } = image ?? video!;
  const toggle = (isThere: boolean | undefined) => (isThere ? [true, false] : []);
  return {
    aspectRatio: video?.lockedRatio ? [video.lockedRatio.value] : aspectRatios,
    resolution: resolutions,
    imageQuality: image?.qualities ?? [],
    transparentBackground: toggle(image?.hasTransparency),
    videoDuration: video?.durations ?? [],
    generateAudio: toggle(video?.hasAudio),
    variationCount: image?.hasVariations ? VARIATION_OPTIONS : [],
    webSearch: toggle(image ? image.extra.webSearch : video?.hasWebSearch),
    thinkingLevel: image?.extra.thinkingLevels ?? [],
    // No current model has these settings.
    grokImagineMode: [],
    autoCrop: [],
    klingReferenceMode: [],
    klingFaceIntensity: [],
    klingSubjectIntensity: [],
  } satisfies { [Name in SettingOf]: Choices };
}

const MEASURES = ['aspectRatio', 'resolution', 'videoDuration'] as const;

/**
 * The settings that the input media determine in this order, although the model has options for them.
 */
export function getInheritedSettings(order: Order): (typeof MEASURES)[number][] {
  const { feed = WORDS, modelId } = order;
  const model = findCatalogModel(modelId);
  if (!model || feed.inputs.length === 0) return [];
  const options = getOrderOptions(order);
  const isShapedByInput =
    order.type === 'Video' &&
    feed.mode !== 'reference' &&
    videoOptionsOf(order).lockedRatio !== undefined;
  const usual = {
    aspectRatio: model.aspectRatios,
    resolution: model.resolutions,
    videoDuration: isVideoModel(model) ? model.durations : [],
  };
  return MEASURES.filter(
    (name) =>
      usual[name].length > 0 &&
      (options[name].length === 0 || (name === 'aspectRatio' && isShapedByInput)),
  );
}

/** The settings that must change to fit the order. Undefined if all of them fit. */
export function repairSettings(order: Order): ModelSettings | undefined {
  const { settings = {}, feed = WORDS } = order;
  return order.type === 'Video'
    ? repairVideoSettings(settings, videoOptionsOf(order), feed.ratio)
    : repairImageSettings(settings, imageOptionsOf(order), feed.ratio);
}

/** The reason why a model can't use these inputs, as the end of a sentence after its name. */
export function refuseInputs(model: CatalogModel, feed: NodeFeed) {
  const count = feed.inputs.length;
  if (isVideoModel(model)) {
    if (canMakeVideo(model, feed, true)) return undefined;
    return refuseReferenceCount(model, feed) ?? CANNOT[feed.mode];
  }
  if (takesInputs(model, count)) return undefined;
  return `doesn’t take ${count === 1 ? 'an input picture' : 'several input pictures'}`;
}

/** How many references the model takes, if it takes these, but fewer of them. */
function refuseReferenceCount({ id }: CatalogModel, { mode, inputs }: NodeFeed) {
  if (mode !== 'reference') return undefined;
  const { imageInputCount, videoInputCount, audioInputCount } = classifyInputNodes(inputs);
  const limits = [
    [imageInputCount, getVideoReferenceImageLimit(id), 'reference picture'],
    [videoInputCount, getVideoReferenceVideoLimit(id), 'reference clip'],
    [audioInputCount, getVideoReferenceAudioLimit(id), 'reference sound'],
    [inputs.length, getVideoReferenceTotalLimit(id) || Number.POSITIVE_INFINITY, 'reference'],
  ] as const;
  const exceeded = limits.filter(([count, most]) => count > most);
  const [first] = exceeded;
  if (!first || exceeded.some(([, most]) => most === 0)) return undefined;
  const [, most, what] = first;
  return `takes at most ${countWithNoun(most, what)}`;
}

const CANNOT: Record<ResolvedVideoMode, string> = {
  'text-to-video': 'needs a connected picture',
  'image-to-video': 'doesn’t start from a picture',
  'frame-to-frame': 'doesn’t take a start and an end frame',
  reference: 'doesn’t take these references',
  extend: 'doesn’t go on from a clip',
  'video-edit': 'doesn’t edit clips',
  'draft-enhance': 'doesn’t finish drafts',
};

/**
 * The changes that the order needs before it can be sent. Only settings that were chosen are checked.
 */
export function checkOrder(order: Order): OrderChange[] {
  const { modelId, settings = {}, feed = WORDS } = order;
  const model = findCatalogModel(modelId);
  if (!model || isVideoModel(model) !== (order.type === 'Video')) {
    const kind = order.type === 'Video' ? 'clips' : 'pictures';
    return [{ what: 'model', reason: `No model for ${kind} is called “${modelId}”.` }];
  }
  const trouble = refuseInputs(model, feed) ?? refuseCount(model, feed);
  if (trouble) return [{ what: 'model', reason: `${model.name} ${trouble}.` }];
  if (isVideoModel(model) && modelId !== model.id && lacksReferences(modelId, feed)) {
    const reason = `“${modelId}” takes no references.`;
    return [{ what: 'model', instead: model.id, reason }];
  }

  const instead = completeSettings(order);
  const options = getOrderOptions({ ...order, settings: instead });
  const { lockedResolution } = order.type === 'Video' ? {} : imageOptionsOf(order);
  const kept: readonly SettingOf[] = getInheritedSettings(order);
  return (Object.keys(settings) as SettingOf[]).flatMap((what): OrderChange | [] => {
    const value = settings[what];
    if (value === undefined || value === false) return [];
    const name = SETTING_LABELS[what];
    const isOffered = canBeChosen(options[what]);
    const refusal = `${model.name} doesn’t take the ${nameSetting(what, value)} here.`;
    if (what === 'resolution' && lockedResolution) {
      const { value: only } = lockedResolution;
      if (isSameChoice(value, only)) return [];
      return { what, instead: only, reason: refusal, hasNoEffect: true };
    }
    if (kept.includes(what) && !(isOffered && value === instead[what])) {
      const reason = `${model.name} takes the ${name} from what it starts with.`;
      return { what, reason, hasNoEffect: true };
    }
    // Models without a switch for the sound make it by themselves.
    if (what === 'generateAudio' && !isOffered) return [];
    if (!isSameChoice(value, instead[what])) {
      const reason = instead[what] === undefined ? `${model.name} has no ${name} here.` : refusal;
      return { what, instead: instead[what], reason };
    }
    if (isOffered || value === 1 || isAutomatic(value)) return [];
    return { what, reason: `${model.name} has no ${name} to choose here.`, hasNoEffect: true };
  });
}

/** The complete settings of the order, with missing ones added and impossible ones replaced. */
export function completeSettings(order: Order): ModelSettings {
  const fitting = { ...order.settings, ...repairSettings(order) };
  // A second time, because a new resolution can have fewer durations.
  return { ...fitting, ...repairSettings({ ...order, settings: fitting }) };
}

/** The settings that are sent to the service: only those that can be chosen for this order. */
export function getSentSettings(order: Order): ModelSettings {
  const options = getOrderOptions(order);
  return Object.fromEntries(
    Object.entries(order.settings ?? {}).filter(([name]) =>
      canBeChosen(options[name as SettingOf]),
    ),
  );
}

/** Whether the value leaves the choice to the model. */
export const isAutomatic = (value: unknown) => /^\s*(auto|adaptive)\s*$/i.test(String(value));

/** Whether the value is accepted. "Auto" accepts every value. */
const isSameChoice = (value: unknown, instead: unknown) =>
  value === instead ||
  isAutomatic(value) ||
  (typeof value === 'string' && value.trim().toLowerCase() === String(instead).toLowerCase());

function refuseCount(model: CatalogModel, { inputs }: NodeFeed) {
  const most = getImageInputLimit(model.id);
  return !isVideoModel(model) && inputs.length > most
    ? `takes at most ${most} input pictures`
    : undefined;
}

/** The value as people read it. With a model, its resolutions have the names that the panel shows. */
export const formatValue = (what: OrderChange['what'], value: unknown, modelId?: string) => {
  if (what === 'resolution') return labelOfResolution(modelId, String(value));
  return what === 'videoDuration' ? `${value} s` : String(value);
};

export const nameSetting = (what: SettingOf, value: unknown) =>
  `${SETTING_LABELS[what]} ${formatValue(what, value)}`;

/** What people call the settings. */
export const SETTING_LABELS: Record<SettingOf, string> = {
  aspectRatio: 'aspect ratio',
  resolution: 'resolution',
  imageQuality: 'image quality',
  transparentBackground: 'transparent background',
  videoDuration: 'duration',
  generateAudio: 'audio',
  variationCount: 'number of variations',
  grokImagineMode: 'mode',
  webSearch: 'web search',
  autoCrop: 'automatic cropping',
  thinkingLevel: 'thinking level',
  klingReferenceMode: 'reference mode',
  klingFaceIntensity: 'face intensity',
  klingSubjectIntensity: 'subject intensity',
};
