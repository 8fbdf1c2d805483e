/*
 * Turns one set of picture settings into the endpoint and input fields that each fal image model
 * expects. A rule per model or family picks the endpoint and replaces settings the model doesn't
 * know. At load, the table of rules is joined with the catalog's limits and shapes into a map by
 * id. Callers look a model up there, prepare the shape and the uploads from its fields, and then
 * use `call`, which builds the request but sends nothing.
 */
import { Failure } from '../../../shared/failure.ts';
import { findImageModel } from '../../../shared/providers.ts';
import { accepted, type FalModelCall, lower, upper } from './model-call.ts';

export interface FalImageInputs {
  prompt: string;
  /** The addresses of the input pictures, at most `maxImages` of the model. */
  images: string[];
  /**
   * Taken as given: a rule that reads it replaces an unknown value rather than refusing it.
   */
  aspectRatio?: string;
  resolution?: string;
  count: 1 | 2 | 4;
}

/** `shapes` are those of the catalog; what "Auto" means, each model is told in its own way. */
type CallRule = (inputs: FalImageInputs, shapes: readonly string[]) => FalModelCall;

interface FalImageModel {
  maxImages: number;
  shapes: readonly string[];
  /** Whether the service wants a size, so that "Auto" has to be replaced by a shape. */
  isSized: boolean;
  call(inputs: FalImageInputs): FalModelCall;
}

/**
 * An undefined field vanishes from the JSON, so a request without pictures has no `image_urls` at
 * all.
 */
const whenAny = (images: string[]) => (images.length ? images : undefined);

/**
 * "Auto" is not among the shapes, so it ends as 'auto' with pictures and as '1:1' without them. A
 * resolution of '2K' is lowered to '2k'; others become '1k'.
 */
const grokImagine: CallRule = ({ images, aspectRatio, resolution, prompt, count }, shapes) => ({
  endpoint: `xai/grok-imagine-image/quality/${images.length ? 'edit' : 'text-to-image'}`,
  input: {
    prompt,
    num_images: count,
    resolution: accepted(lower(resolution), ['2k'], '1k'),
    output_format: 'jpeg',
    image_urls: whenAny(images),
    aspect_ratio: accepted(aspectRatio, shapes, images.length ? 'auto' : '1:1'),
  },
});

const museImage: CallRule = ({ images, aspectRatio, prompt, count }, shapes) => ({
  endpoint: `meta/muse-image/${images.length ? 'edit' : 'text-to-image'}`,
  input: {
    prompt,
    num_images: count,
    output_format: 'png',
    aspect_ratio: accepted(aspectRatio, shapes, undefined),
    image_urls: whenAny(images),
  },
});

const reve =
  (version: string): CallRule =>
  ({ images, aspectRatio, prompt, count }, shapes) => {
    // The number of pictures is the index: 0 gives 'text-to-image', 1 gives 'edit', and from 2 on
    // the lookup finds nothing and 'remix' is used.
    const operation = ['text-to-image', 'edit'][images.length] ?? 'remix';
    return {
      endpoint: `reve/${version}/${operation}`,
      input: {
        prompt,
        aspect_ratio: accepted(aspectRatio, shapes, 'auto'),
        num_images: count,
        output_format: 'png',
        image_url: operation === 'edit' ? images[0] : undefined,
        image_urls: operation === 'remix' ? images : undefined,
      },
    };
  };

const LANDSCAPE = ['4:3', '3:2', '5:4'];
const PORTRAIT = ['3:4', '2:3', '4:5'];

/**
 * `null` as the replacement makes `accepted` serve as a test. '3:2' gives 'landscape_4_3', and
 * what no list holds, such as '1:1' or '9:21', gives 'square_hd'.
 */
export function mapFalImageSize(aspectRatio?: string): string {
  if (accepted(aspectRatio, ['16:9', '21:9'], null)) return 'landscape_16_9';
  if (accepted(aspectRatio, LANDSCAPE, null)) return 'landscape_4_3';
  if (accepted(aspectRatio, ['9:16'], null)) return 'portrait_16_9';
  return accepted(aspectRatio, PORTRAIT, null) ? 'portrait_4_3' : 'square_hd';
}

export function mapFalGptImage15Size(aspectRatio?: string): string {
  if (accepted(aspectRatio, ['16:9', '21:9', ...LANDSCAPE], null)) return '1536x1024';
  return accepted(aspectRatio, ['9:16', ...PORTRAIT], null) ? '1024x1536' : '1024x1024';
}

const gptImage =
  (base: string, mapSize: typeof mapFalImageSize): CallRule =>
  ({ images, aspectRatio, prompt, count }) => ({
    endpoint: images.length ? `${base}/edit` : base,
    input: {
      prompt,
      image_size: mapSize(aspectRatio),
      quality: 'medium',
      num_images: count,
      output_format: 'png',
      image_urls: whenAny(images),
    },
  });

export const mapFalNanoResolution = (resolution?: string) =>
  accepted(upper(resolution), ['0.5K', '1K', '2K', '4K'], '1K');

/**
 * Unlike the rules with `whenAny`, this one sends an empty `image_urls` list when there are no
 * pictures.
 */
const nanoBanana =
  (base: string): CallRule =>
  ({ images, aspectRatio, resolution, prompt, count }, shapes) => ({
    endpoint: images.length ? `${base}/edit` : base,
    input: {
      prompt,
      image_urls: images,
      aspect_ratio: accepted(aspectRatio, shapes, 'auto'),
      resolution: mapFalNanoResolution(resolution),
      num_images: count,
      output_format: 'png',
    },
  });

/**
 * '3k' gives 'auto_3K'; a missing or unknown resolution gives 'auto_2K'.
 */
export const mapFalSeedreamImageSize = (resolution?: string) =>
  `auto_${accepted(upper(resolution), ['1K', '3K', '4K'], '2K')}`;

/**
 * Keeps the last ten pictures: of 12, the first two are dropped. The aspect ratio is not sent.
 */
const seedream =
  (tier: string): CallRule =>
  ({ images, resolution, prompt, count }) => ({
    endpoint: `bytedance/seedream/v5/${tier}/${images.length ? 'edit' : 'text-to-image'}`,
    input: {
      prompt,
      image_size: mapFalSeedreamImageSize(resolution),
      num_images: count,
      output_format: 'png',
      enable_safety_checker: true,
      image_urls: whenAny(images.slice(-10)),
    },
  });

const ideogram =
  (renderingSpeed: string): CallRule =>
  ({ images, aspectRatio, prompt, count }) => {
    if (images.length) {
      throw new Failure('Fal Ideogram 4 image editing is not enabled in the curated surface.');
    }
    return {
      endpoint: 'ideogram/v4',
      input: {
        prompt,
        image_size: mapFalImageSize(aspectRatio),
        rendering_speed: renderingSpeed,
        num_images: count,
        output_format: 'png',
        enable_safety_checker: true,
      },
    };
  };

/**
 * One constant per model, because `isSized` below compares these very functions; a second
 * `gptImage(...)` call would make a function that is not equal.
 */
const gptImage2 = gptImage('openai/gpt-image-2', mapFalImageSize);
const gptImage15 = gptImage('fal-ai/gpt-image-1.5', mapFalGptImage15Size);

/**
 * Ids must be in lower case, since the lookup in index.ts lowers the requested id first.
 */
const CALLS: Record<string, CallRule> = {
  'fal-grok-imagine-image-quality': grokImagine,
  'fal-reve-2.0': reve('2.0'),
  'fal-reve-2.1': reve('2.1'),
  'fal-gpt-image-2': gptImage2,
  'fal-gpt-image-1-5': gptImage15,
  'fal-nano-banana-2': nanoBanana('fal-ai/nano-banana-2'),
  'fal-nano-banana-pro': nanoBanana('fal-ai/nano-banana-pro'),
  'fal-seedream-5-lite': seedream('lite'),
  'fal-seedream-5-pro': seedream('pro'),
  'fal-ideogram-4-turbo': ideogram('TURBO'),
  'fal-ideogram-4-default': ideogram('BALANCED'),
  'fal-ideogram-4-quality': ideogram('QUALITY'),
  'fal-muse-image': museImage,
};
/** Of models that the catalog doesn't list, and of those that refuse any. */
const USUAL_MOST_IMAGES = 14;

export const FAL_IMAGE_MODELS: ReadonlyMap<string, FalImageModel> = new Map(
  Object.entries(CALLS).map(([id, call]) => {
    // For an id that the catalog doesn't know, the shapes are empty and the limit is the usual 14,
    // which also replaces a limit of 0.
    const { maxInputImages, aspectRatios = [] } = findImageModel(id) ?? {};
    const shapes = aspectRatios.filter((ratio) => ratio !== 'Auto');
    return [
      id,
      {
        maxImages: maxInputImages || USUAL_MOST_IMAGES,
        shapes,
        isSized: call === gptImage2 || call === gptImage15,
        call: (inputs) => call(inputs, shapes),
      },
    ];
  }),
);
