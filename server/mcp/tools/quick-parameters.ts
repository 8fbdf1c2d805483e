/*
 * Refuses an order for one image or video that its model can't fulfil, and fills in the result's
 * shape when a picture comes with the order. checkParameters goes from the schema to the model's
 * lists of settings, then to the rules for images or videos, and last to the shared order rules.
 * The refuse functions return a message or undefined, and checkParameters throws the first message
 * as a Failure; a schema mismatch surfaces as zod's own error. readOrder translates the parameters
 * into the shared order form, on which refuseOrder, getOnlyDuration and takeShapeOfPicture all
 * rely.
 */
import { z } from 'zod';
import { MAX_CONNECTED_INPUTS } from '../../../shared/catalog/common.ts';
import { Failure } from '../../../shared/failure.ts';
import { inputTypesOf } from '../../../shared/input-types.ts';
import { feedFrom } from '../../../shared/models/node-feed.ts';
import {
  checkOrder,
  describeRefusal,
  getOrderOptions,
  isAutomatic,
  type Order,
} from '../../../shared/models/orders.ts';
import { isEndedModel } from '../../../shared/providers.ts';
import { mediaType, quickSettings } from '../tool-inputs.ts';
import type { PublicModel } from './generation-models.ts';

/**
 * Counts characters of the whole URL, not bytes of media. Base64 spends four characters on three
 * bytes, so 73,400,320 characters hold about 52.5 MiB of media.
 */
const LARGEST_DATA_URL = 70 * 1024 ** 2;
const id = z
  .string()
  .max(200)
  .regex(/^[\w-]+$/);

const dataUrl = (kind: 'image' | 'video' | 'audio') =>
  z
    .string()
    .max(LARGEST_DATA_URL)
    .refine((url) => {
      // Without a comma the index is -1 and the second slice is the whole string. Its colon is
      // outside the base64 alphabet, so such a string is refused without a check of its own. An
      // empty payload fails too, because the pattern wants at least one character.
      const comma = url.indexOf(',');
      const isNamed = new RegExp(`^data:${kind}/[\\w.+-]+;base64$`).test(url.slice(0, comma));
      return isNamed && /^[A-Za-z0-9+/]+={0,2}$/.test(url.slice(comma + 1));
    }, `Expected ${kind} data`);

/** The parameters of one generation, as the generation service takes them. */
const quickParameters = z.strictObject({
  type: mediaType,
  modelId: z.string().min(1).max(200),
  prompt: z.string().trim().min(1).max(50_000),
  nodeId: id,
  workflowId: id,
  jobId: id,
  credentialMode: z.enum(['api-key', 'oauth']).optional(),
  settings: quickSettings.optional(),
  imageBase64: z.union([dataUrl('image'), z.array(dataUrl('image')).max(50)]).optional(),
  lastFrameBase64: dataUrl('image').optional(),
  referenceImages: z.array(dataUrl('image')).max(50).optional(),
  referenceVideos: z.array(dataUrl('video')).max(10).optional(),
  referenceAudios: z.array(dataUrl('audio')).max(10).optional(),
});
export type QuickParameters = z.infer<typeof quickParameters>;

/**
 * Checks the parameters against the model before anything is paid for. The message says what to
 * correct.
 */
export function checkParameters(given: QuickParameters, model: PublicModel) {
  // The strict schema also refuses keys that it doesn't know. The later checks get `given` itself,
  // so the trimmed prompt of the parsed copy goes no further than this line.
  const { type, modelId, settings = {} } = quickParameters.parse(given);
  if (modelId !== model.id || type !== model.type) {
    throw new Failure('Generation model does not match the requested media type.');
  }
  const offered = {
    aspectRatio: model.aspectRatios,
    resolution: model.resolutions,
    duration: model.durations,
    imageQuality: model.qualities,
  };
  // A setting that was left out passes. One that was given must be in the model's list, and a
  // model without a list counts as offering nothing: a duration of 5 is refused when `durations`
  // is undefined.
  for (const [setting, values = []] of Object.entries(offered)) {
    const value = settings[setting as keyof typeof offered];
    if (value === undefined || (values as unknown[]).includes(value)) continue;
    throw new Failure(
      `${setting} is not supported by ${modelId}. Use listGenerationModels for supported settings.`,
    );
  }
  // The shared order rules are consulted when the rules for the media type have found nothing, so
  // the agent gets the more specific message first.
  const refusal =
    (type === 'image' ? refuseImage(given, model) : refuseVideo(given, model)) ??
    refuseOrder(given, model);
  if (refusal) throw new Failure(refusal);
}

/** What the services would make in another form than it was asked for. */
function refuseOrder(given: QuickParameters, model: PublicModel) {
  if (isEndedModel(model)) {
    return `${model.name} is no longer run by its service. Call listGenerationModels for models that are.`;
  }
  // Each change that the shared rules would make to the order becomes a sentence, and all of them
  // go out in one message, so an agent can correct them together.
  const changes = checkOrder(readOrder(given));
  return changes.length > 0 ? changes.map(describeRefusal).join(' ') : undefined;
}

/**
 * Renames `duration` to `videoDuration` and `variations` to `variationCount`, and passes the other
 * settings on under their own names. Orders with any reference media are marked as a 'reference'
 * feed; those with frames or text alone leave that mark undefined.
 */
function readOrder(given: QuickParameters): Order {
  const { type, modelId, settings: { duration, variations, ...settings } = {} } = given;
  return {
    type: type === 'image' ? 'Image' : 'Video',
    modelId,
    settings: { ...settings, videoDuration: duration, variationCount: variations },
    feed: feedFrom(inputTypesOf(given), hasReferences(given) ? 'reference' : undefined),
  };
}

/** The length of the clip when the model makes no other from these inputs. */
export function getOnlyDuration(given: QuickParameters) {
  // One option, such as [8], gives 8. Two or more give undefined, and so does an empty list,
  // because `only` is then undefined itself.
  const [only, ...others] = getOrderOptions(readOrder(given)).videoDuration;
  return others.length === 0 ? (only as number | undefined) : undefined;
}

/**
 * The same order in the shape of the picture that it changes or begins with, unless another one was asked for.
 */
export async function takeShapeOfPicture(given: QuickParameters): Promise<QuickParameters> {
  const { settings, imageBase64 } = given;
  const shapes = getOrderOptions(readOrder(given)).aspectRatio as readonly string[];
  // With fewer than two shapes there is nothing to choose, so the order goes back as the same
  // object.
  if (!imageBase64 || settings?.aspectRatio || shapes.length < 2) return given;
  // Loaded with the first order from a picture, since it would hold up the start.
  const { inferClosestAspectRatioFromImageInputs: findShape } = await import(
    '../../services/providers/aspect-ratio.ts'
  );
  // An automatic shape wins over measuring, so the picture is examined only when the model offers
  // none.
  const automatic = shapes.find(isAutomatic);
  const aspectRatio = automatic ?? (await findShape(imageBase64, shapes, shapes[0]));
  return { ...given, settings: { ...settings, aspectRatio } };
}

const hasReferences = ({ referenceImages, referenceVideos, referenceAudios }: QuickParameters) =>
  [referenceImages, referenceVideos, referenceAudios].some((media) => countOf(media) > 0);

/**
 * Nothing counts as 0, a single string as 1 and a list as its length, so callers needn't ask which
 * form `imageBase64` came in.
 */
const countOf = (media: string | readonly string[] | undefined) => [media ?? []].flat().length;

function refuseImage(given: QuickParameters, model: PublicModel) {
  const { settings = {}, imageBase64, lastFrameBase64 } = given;
  const isForVideo =
    settings.duration !== undefined ||
    settings.generateAudio !== undefined ||
    lastFrameBase64 !== undefined ||
    hasReferences(given);
  if (isForVideo) return 'Video settings or references cannot be used for image generation.';
  const images = countOf(imageBase64);
  // A model that states no maximum takes no input images. The test for `images > 0` lets orders
  // from text alone pass for such a model.
  const most = Math.min(model.maxInputImages ?? 0, MAX_CONNECTED_INPUTS);
  if (images > 0 && (!model.supportsImageToImage || images > most)) {
    return `${model.id} does not support that many input images.`;
  }
  if (settings.transparentBackground && !model.supportsTransparentBackground) {
    return `${model.id} does not support transparent backgrounds.`;
  }
  if ((settings.variations ?? 1) > 1 && !model.supportsVariations) {
    return `${model.id} does not support multiple variations.`;
  }
  return undefined;
}

function refuseVideo(given: QuickParameters, model: PublicModel) {
  const { settings = {}, imageBase64, lastFrameBase64 } = given;
  const counts = {
    referenceImages: countOf(given.referenceImages),
    referenceVideos: countOf(given.referenceVideos),
    referenceAudios: countOf(given.referenceAudios),
  };
  const frames = countOf(imageBase64) + countOf(lastFrameBase64);
  // Even a list with one picture is refused here, although the schema accepts lists for image
  // orders.
  if (Array.isArray(imageBase64)) {
    return 'Video first-frame input must be one image; use lastFrameBase64 for an ending frame.';
  }
  if (lastFrameBase64 && !imageBase64) return 'An ending frame requires a starting image.';
  if (frames > 0 && counts.referenceImages > 0) {
    return 'Choose either first/last frames or reference images.';
  }
  const { imageQuality, transparentBackground, variations } = settings;
  // Compares with undefined, so `transparentBackground: false` or `variations: 1` is refused for a
  // video as well. refuseImage lets both of these through.
  if ([imageQuality, transparentBackground, variations].some((value) => value !== undefined)) {
    return 'Image settings cannot be used for video generation.';
  }
  if (settings.generateAudio !== undefined && !model.supportsAudio) {
    return `${model.id} does not expose an audio setting.`;
  }
  if (frames > 0 && !model.supportsImageToVideo) {
    return `${model.id} does not support first-frame image input.`;
  }
  if (frames > (model.supportsMultiImage ? 2 : 1)) {
    return `${model.id} does not support that many frame inputs. Use referenceImages for reference workflows.`;
  }
  // A model has to declare support and a maximum: if either is missing, the limit is 0 and the
  // first reference of that kind is refused.
  const limits = {
    referenceImages: model.supportsReferenceImages ? model.maxReferenceImages : 0,
    referenceVideos: model.supportsReferenceVideos ? model.maxReferenceVideos : 0,
    referenceAudios: model.supportsReferenceAudios ? model.maxReferenceAudios : 0,
  };
  for (const [name, most = 0] of Object.entries(limits)) {
    if (counts[name as keyof typeof counts] <= most) continue;
    const media = name === 'referenceImages' ? 'reference images' : name;
    return `${model.id} does not support that many ${media}.`;
  }
  // Applies on top of the limits for each kind. With a total of 4, two frames and three reference
  // videos make 5 and are refused, even if three videos alone are allowed.
  const all = frames + counts.referenceImages + counts.referenceVideos + counts.referenceAudios;
  if (model.maxTotalReferences && all > model.maxTotalReferences) {
    return `${model.id} supports at most ${model.maxTotalReferences} media inputs.`;
  }
  return all === 0 && !model.supportsTextToVideo ? `${model.id} requires media input.` : undefined;
}
