import { Failure } from '../../../shared/failure.ts';
import { downloadRemoteMediaBuffer } from '../generation/fetch-results.ts';
import type { ImageAdapterRequest } from '../provider-adapter.ts';
import { askXai } from './api.ts';

const MOST_INPUTS = 3;

const normalized = (text = '') => text.trim().toLowerCase();

export type XaiImageRequest = Omit<ImageAdapterRequest, 'modelId' | 'onStatus'> & {
  modelId?: string;
};

/** One picture, or a list when xAI sent more than one. */
export async function generateXAIImage({
  prompt,
  imageBase64Array = [],
  aspectRatio = '',
  resolution = '',
  imageQuality,
  variations = 1,
  modelId = 'grok-imagine-image-2.0',
  apiKey,
}: XaiImageRequest): Promise<Buffer | Buffer[]> {
  const inputs = imageBase64Array
    .filter(Boolean)
    .slice(0, MOST_INPUTS)
    .map((url) => ({ type: 'image_url', url }));
  const isEdit = inputs.length > 0;
  const isAuto = aspectRatio === 'Auto';
  const quality = normalized(imageQuality);
  const body = {
    model:
      normalized(modelId) === 'grok-imagine-image-quality' ? 'grok-imagine-image-2.0' : modelId,
    prompt: prompt ?? '',
    response_format: 'b64_json',
    ...(aspectRatio && !(isAuto && isEdit) && { aspect_ratio: isAuto ? 'auto' : aspectRatio }),
    ...(resolution && { resolution: normalized(resolution) === '2k' ? '2k' : '1k' }),
    ...(['low', 'medium'].includes(quality) && { quality }),
    ...(isEdit
      ? inputs.length === 1
        ? { image: inputs[0] }
        : { images: inputs }
      : { n: [2, 4].includes(variations) ? variations : 1 }),
  };
  const { data } = isEdit
    ? await askXai('/images/edits', { apiKey, body, label: 'xAI image edit' })
    : await askXai('/images/generations', { apiKey, body, label: 'xAI image generation' });
  if (!Array.isArray(data) || data.length === 0) throw new Failure('xAI returned no image results');
  const images = await Promise.all(data.map(readImage));
  return images.length === 1 ? images[0]! : images;
}

async function readImage({ b64_json, url }: { b64_json?: string; url?: string }) {
  if (b64_json) return Buffer.from(b64_json, 'base64');
  if (url) return downloadRemoteMediaBuffer(url, 'xAI image');
  throw new Failure('xAI returned no image data');
}
