/*
 * Maps our image model ids to Runware's model names and the pixel sizes to request. An order looks
 * up its entry by lower-case id, picks a table by resolution, and sizeFor then picks or calculates
 * width and height by aspect ratio. Upright ratios need no entry, since sizeFor turns the wide
 * ones. Each resolution must list 16:9, from which unlisted ratios are calculated.
 */
import type { Sizes, SizeTable } from './sizes.ts';

interface RunwareImageModel {
  /** Runware's name of the model. */
  model: string;
  /** The sizes for each resolution. The first resolution is the default. */
  sizes: SizeTable;
  /**
   * The fallback when resolving the requested ratio, and the ratio used if the result isn't among
   * the catalog's ratios. Without it, 1:1 applies.
   */
  aspectRatio?: string;
  /**
   * Sent within the task's settings, and left out for models that don't set it.
   */
  renderingSpeed?: string;
  /** The catalog entry to use, for a model that has none of its own. */
  listedAs?: string;
}

const SEEDREAM_2K: Sizes = {
  '1:1': [2048, 2048],
  '4:3': [2304, 1728],
  '16:9': [2848, 1600],
  '3:2': [2496, 1664],
  '21:9': [3136, 1344],
};
/**
 * 21:9 isn't listed here, so sizeFor would calculate it from 2560 x 1440 and arrive at 2944 x
 * 1248.
 */
const LARGE: Sizes = {
  '1:1': [2048, 2048],
  '4:3': [2304, 1728],
  '16:9': [2560, 1440],
  '3:2': [2496, 1664],
};

/**
 * The order of the keys matters: an unknown or missing resolution gets the first one, here 1k.
 */
const GPT_IMAGE: SizeTable = {
  '1k': { '1:1': [1024, 1024], '4:3': [1152, 864], '16:9': [1280, 720], '3:2': [1248, 832] },
  '2k': { '1:1': [1536, 1536], '4:3': [1728, 1296], '16:9': [1920, 1080], '3:2': [1872, 1248] },
  '4k': LARGE,
};
/** This model has only three sizes: square, wide and upright. */
const OLD_GPT_IMAGE: SizeTable = {
  '1k': { '1:1': [1024, 1024], '4:3': [1536, 1024], '16:9': [1536, 1024], '3:2': [1536, 1024] },
};

const NANO_BANANA: SizeTable = {
  '1k': {
    '1:1': [1024, 1024],
    '4:3': [1200, 896],
    '16:9': [1376, 768],
    '3:2': [1264, 848],
    '21:9': [1584, 672],
  },
  '2k': {
    '1:1': [2048, 2048],
    '4:3': [2400, 1792],
    '16:9': [2752, 1536],
    '3:2': [2528, 1696],
    '21:9': [3168, 1344],
  },
  '4k': {
    '1:1': [4096, 4096],
    '4:3': [4800, 3584],
    '16:9': [5504, 3072],
    '3:2': [5056, 3392],
    '21:9': [6336, 2688],
  },
};
/**
 * Spread before the larger sizes in the table below, so 0.5k is the default there: an order
 * without a known resolution gets 512 x 512 for 1:1.
 */
const NANO_BANANA_HALF: SizeTable = {
  '0.5k': {
    '1:1': [512, 512],
    '4:3': [600, 448],
    '16:9': [688, 384],
    '3:2': [632, 424],
    '21:9': [792, 336],
  },
};

/**
 * The three entries made here share model and sizes and differ only in the speed.
 */
const ideogram = (renderingSpeed: string) => ({
  model: 'ideogram:4@0',
  sizes: { '2k': LARGE },
  renderingSpeed,
});

/**
 * Two model ids share this object, so a change affects both.
 */
const GROK_IMAGINE: RunwareImageModel = {
  model: 'xai:grok-imagine@image-2.0',
  sizes: {
    '1k': { '1:1': [1024, 1024], '16:9': [1280, 720] },
    '2k': { '1:1': [2048, 2048], '16:9': [2816, 1584], '20:9': [3200, 1440] },
  },
};

/** The image models. Their other capabilities are in the catalog. */
export const RUNWARE_IMAGE_MODELS: Record<string, RunwareImageModel> = {
  'runware-seedream-5-lite': { model: 'bytedance:seedream@5.0-lite', sizes: { '2k': SEEDREAM_2K } },
  'runware-seedream-5-pro': {
    model: 'bytedance:seedream@5.0-pro',
    sizes: { '1k': { '1:1': [1024, 1024], '16:9': [1312, 736] }, '2k': SEEDREAM_2K },
  },
  'runware-ideogram-4-turbo': ideogram('TURBO'),
  'runware-ideogram-4-default': ideogram('DEFAULT'),
  'runware-ideogram-4-quality': ideogram('QUALITY'),
  'runware-gpt-image-2': { model: 'openai:gpt-image@2', sizes: GPT_IMAGE },
  'runware-gpt-image-1-5': {
    model: 'openai:4@1',
    sizes: OLD_GPT_IMAGE,
    listedAs: 'runware-gpt-image-2',
  },
  'runware-nano-banana-pro': {
    model: 'google:4@2',
    sizes: { ...NANO_BANANA, '1k': { ...NANO_BANANA['1k']!, '21:9': [1548, 672] } },
  },
  'runware-nano-banana-2': { model: 'google:4@3', sizes: { ...NANO_BANANA_HALF, ...NANO_BANANA } },
  'runware-nano-banana-2-lite': {
    model: 'google:nano-banana@2-lite',
    sizes: { '1k': NANO_BANANA['1k']! },
  },
  'runware-grok-imagine-image-2-0': GROK_IMAGINE,
  'runware-grok-imagine-image-quality': GROK_IMAGINE,
  'runware-muse-image': {
    model: 'meta:muse@image',
    sizes: { '2k': { '1:1': [1600, 1600], '16:9': [2048, 1152] } },
    aspectRatio: '3:2',
  },
};
