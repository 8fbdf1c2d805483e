/*
 * Orders pictures through OpenRouter's image endpoint and turns each entry of the answer into
 * bytes, a link or a note that it was withheld. Options are matched against what the model's own
 * entry offers, and those without a match are left out of the body. The cost is returned along
 * with the pictures.
 */
import { Failure } from '../../../shared/failure.ts';
import { fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import { extensionForMediaType } from '../../../shared/media-types.ts';
import { findImageModel, getImageInputLimit } from '../../../shared/providers.ts';
import type { GeneratedMedia, ImageAdapterRequest, Order } from '../providers/provider-adapter.ts';
import { askOpenRouter, costOf, openRouterAddress } from './api.ts';
import { findOptionExceptAuto, getOpenRouterImageModel } from './models.ts';

/** The models that return several pictures for one request. The others always return one. */
const MANY_AT_ONCE = ['openai/gpt-image-2', 'meta/muse-image'];
/** The only model that needs to be told "auto" when it may choose the aspect ratio. */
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
  const model = getOpenRouterImageModel(modelId);
  if (!model) throw new Failure(`Unsupported OpenRouter image model: ${modelId}`);
  // Looked up by the application's model id, while the order carries the name OpenRouter uses. A
  // model without an entry gets empty lists, so no option is matched.
  const { resolutions = [], aspectRatios = [], qualities = [] } = findImageModel(modelId) ?? {};
  const isAuto = !aspectRatio.trim() || /^auto$/i.test(aspectRatio.trim());
  // A blank ratio counts as "auto", in any letter case, but the word itself is sent to one model
  // alone.
  const shape =
    isAuto && model === CHOOSES_SHAPE ? 'auto' : findOptionExceptAuto(aspectRatios, aspectRatio);
  const size = findOptionExceptAuto(resolutions, resolution);
  const quality = findOptionExceptAuto(qualities, imageQuality);
  // Empty entries are removed before the cut, so that they don't take the place of a real picture
  // within the model's limit.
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
  // This concerns an answer without entries. Entries lacking data still count, because readPicture
  // returns a withheld note for them.
  if (media.length === 0) throw new Failure('OpenRouter image generation returned no images.');
  return { media, cost: costOf(answer), apiModelId: model };
}

function readPicture(item: unknown): GeneratedMedia {
  const { b64_json: data, media_type: type, url } = fieldsOf(item);
  // A missing or unknown media type is treated as PNG. The extension goes only with decoded bytes;
  // a link is returned without one.
  const extension = extensionForMediaType(textOf(type).toLowerCase()) ?? 'png';
  // Data in the answer wins over a link, which spares a download when both are present.
  if (textOf(data)) return { bytes: Buffer.from(textOf(data), 'base64'), extension };
  if (textOf(url)) return { url: textOf(url) };
  // Continue without this picture, since the others have been paid for.
  return { withheld: 'OpenRouter image generation returned an image without data.' };
}
