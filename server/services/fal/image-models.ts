import { Failure } from '../../../shared/failure.ts';
import { accepted, type FalModelCall, lower, upper } from './model-call.ts';

export interface FalImageInputs {
  prompt: string;
  /** Web addresses, no more than the model's `maxImages`. */
  images: string[];
  aspectRatio?: string;
  resolution?: string;
  count: 1 | 2 | 4;
}

interface FalImageModel {
  maxImages: number;
  call(inputs: FalImageInputs): FalModelCall;
}

const whenAny = (images: string[]) => (images.length ? images : undefined);

function grokImagine({ images, aspectRatio, resolution, prompt, count }: FalImageInputs) {
  const ratios = [
    '2:1',
    '20:9',
    '19.5:9',
    '16:9',
    '4:3',
    '3:2',
    '1:1',
    '2:3',
    '3:4',
    '9:16',
    '9:19.5',
    '9:20',
    '1:2',
  ];
  return {
    endpoint: `xai/grok-imagine-image/quality/${images.length ? 'edit' : 'text-to-image'}`,
    input: {
      prompt,
      num_images: count,
      resolution: accepted(lower(resolution), ['2k'], '1k'),
      output_format: 'jpeg',
      image_urls: whenAny(images),
      aspect_ratio: accepted(aspectRatio, ratios, images.length ? 'auto' : '1:1'),
    },
  };
}

function museImage({ images, aspectRatio, prompt, count }: FalImageInputs) {
  const ratios = ['21:9', '16:9', '4:3', '3:2', '1:1', '2:3', '3:4', '9:16', '9:21'];
  return {
    endpoint: `meta/muse-image/${images.length ? 'edit' : 'text-to-image'}`,
    input: {
      prompt,
      num_images: count,
      output_format: 'png',
      aspect_ratio: accepted(aspectRatio, ratios, undefined),
      image_urls: whenAny(images),
    },
  };
}

const reve =
  (version: string) =>
  ({ images, aspectRatio, prompt, count }: FalImageInputs) => {
    const ratios = [
      '4:1',
      '3:1',
      '21:9',
      '2:1',
      '17:9',
      '16:9',
      '3:2',
      '4:3',
      '5:4',
      '1:1',
      '4:5',
      '3:4',
      '2:3',
      '9:16',
      '1:2',
      '1:3',
      '1:4',
    ];
    const operation = ['text-to-image', 'edit'][images.length] ?? 'remix';
    return {
      endpoint: `reve/${version}/${operation}`,
      input: {
        prompt,
        aspect_ratio: accepted(aspectRatio, ratios, 'auto'),
        num_images: count,
        output_format: 'png',
        image_url: operation === 'edit' ? images[0] : undefined,
        image_urls: operation === 'remix' ? images : undefined,
      },
    };
  };

const LANDSCAPE = ['4:3', '3:2', '5:4'];
const PORTRAIT = ['3:4', '2:3', '4:5'];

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
  (base: string, mapSize: typeof mapFalImageSize) =>
  ({ images, aspectRatio, prompt, count }: FalImageInputs) => ({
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

const nanoBanana =
  (base: string) =>
  ({ images, aspectRatio, resolution, prompt, count }: FalImageInputs) => {
    const ratios = [
      '21:9',
      '16:9',
      '3:2',
      '4:3',
      '5:4',
      '1:1',
      '4:5',
      '3:4',
      '2:3',
      '9:16',
      '4:1',
      '1:4',
      '8:1',
      '1:8',
    ];
    return {
      endpoint: images.length ? `${base}/edit` : base,
      input: {
        prompt,
        image_urls: images,
        aspect_ratio: accepted(aspectRatio, ratios, 'auto'),
        resolution: mapFalNanoResolution(resolution),
        num_images: count,
        output_format: 'png',
      },
    };
  };

export const mapFalSeedreamImageSize = (resolution?: string) =>
  `auto_${accepted(upper(resolution), ['1K', '3K', '4K'], '2K')}`;

const seedream =
  (tier: string) =>
  ({ images, resolution, prompt, count }: FalImageInputs) => ({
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
  (renderingSpeed: string) =>
  ({ images, aspectRatio, prompt, count }: FalImageInputs) => {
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

const gptImage2 = gptImage('openai/gpt-image-2', mapFalImageSize);
const gptImage15 = gptImage('fal-ai/gpt-image-1.5', mapFalGptImage15Size);

export const FAL_IMAGE_MODELS: ReadonlyMap<string, FalImageModel> = new Map([
  ['fal-grok-imagine-image-quality', { maxImages: 3, call: grokImagine }],
  ['fal-reve-2.0', { maxImages: 8, call: reve('2.0') }],
  ['fal-reve-2.1', { maxImages: 8, call: reve('2.1') }],
  ['fal-gpt-image-2', { maxImages: 14, call: gptImage2 }],
  ['fal-gpt-image-1-5', { maxImages: 14, call: gptImage15 }],
  ['fal-nano-banana-2', { maxImages: 14, call: nanoBanana('fal-ai/nano-banana-2') }],
  ['fal-nano-banana-pro', { maxImages: 14, call: nanoBanana('fal-ai/nano-banana-pro') }],
  ['fal-seedream-5-lite', { maxImages: 14, call: seedream('lite') }],
  ['fal-seedream-5-pro', { maxImages: 14, call: seedream('pro') }],
  ['fal-ideogram-4-turbo', { maxImages: 14, call: ideogram('TURBO') }],
  ['fal-ideogram-4-default', { maxImages: 14, call: ideogram('BALANCED') }],
  ['fal-ideogram-4-quality', { maxImages: 14, call: ideogram('QUALITY') }],
  ['fal-muse-image', { maxImages: 10, call: museImage }],
]);
