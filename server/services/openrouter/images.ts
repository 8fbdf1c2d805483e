import { Failure } from '../../../shared/failure.ts';
import { fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import { extensionForMediaType } from '../../../shared/media-types.ts';
import { findImageModel, getImageInputLimit } from '../../../shared/providers.ts';
import type { GeneratedMedia, ImageAdapterRequest, Order } from '../providers/provider-adapter.ts';
import { askOpenRouter, costOf, openRouterAddress } from './api.ts';
import { matchOption, openRouterImageModel } from './models.ts';

/** These draw several pictures for one request; the others draw one, whatever they are asked. */
const MANY_AT_ONCE = ['openai/gpt-image-2', 'meta/muse-image'];
/** The only one that wants to be told when the shape is its own choice. */
const CHOOSES_SHAPE = 'x-ai/grok-imagine-image-2.0';

export const imageInput = (url: string) => ({ type: 'image_url', image_url: { url } });

export async function generateOpenRouterImage({
  prompt = '',
  imageBase64Array = [],
  aspectRatio = '',
  resolution,
  imageQuality,
  variations = 1,
  modelId = '',
  apiKey,
  ...watch
}: Order<ImageAdapterRequest>) {
  const model = openRouterImageModel(modelId);
  if (!model) throw new Failure(`Unsupported OpenRouter image model: ${modelId}`);
  const { resolutions = [], aspectRatios = [], qualities = [] } = findImageModel(modelId) ?? {};
  const isAuto = !aspectRatio.trim() || /^auto$/i.test(aspectRatio.trim());
  const shape = isAuto && model === CHOOSES_SHAPE ? 'auto' : matchOption(aspectRatios, aspectRatio);
  const size = matchOption(resolutions, resolution);
  const quality = matchOption(qualities, imageQuality);
  const references = imageBase64Array.filter(Boolean).slice(0, getImageInputLimit(modelId));
  const answer = await askOpenRouter(openRouterAddress('/images'), {
    ...watch,
    apiKey,
    label: 'OpenRouter image generation',
    body: {
      model,
      prompt,
      n: MANY_AT_ONCE.includes(model) && [2, 4].includes(variations) ? variations : 1,
      ...(size && { resolution: size }),
      ...(shape && { aspect_ratio: shape }),
      ...(quality && { quality }),
      ...(references.length > 0 && { input_references: references.map(imageInput) }),
    },
  });
  const media = listOf(answer.data).map(readPicture);
  if (media.length === 0) throw new Failure('OpenRouter image generation returned no images.');
  return { media, cost: costOf(answer), apiModelId: model };
}

function readPicture(item: unknown): GeneratedMedia {
  const { b64_json: data, media_type: type, url } = fieldsOf(item);
  const extension = extensionForMediaType(textOf(type).toLowerCase()) ?? 'png';
  if (textOf(data)) return { bytes: Buffer.from(textOf(data), 'base64'), extension };
  if (textOf(url)) return { url: textOf(url) };
  // The others are there, and paid for.
  return { withheld: 'OpenRouter image generation returned an image without data.' };
}
