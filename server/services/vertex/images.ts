/*
 * Makes one picture with a Gemini image model on Vertex. The model and the input pictures are
 * checked before the order is placed, so a bad data URL costs nothing. The answer is then searched
 * for its first picture outside the model's reasoning. If there is none, the answer is searched
 * again for the reason, which becomes the error.
 */
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, listOf, lookUp, textOf } from '../../../shared/fields.ts';
import { extensionForMediaType } from '../../../shared/media-types.ts';
import { getImageInputLimit } from '../../../shared/providers.ts';
import { isAboutContent } from '../../../shared/services/refusals.ts';
import { answeredInWords } from '../gemini/interactions.ts';
import { isAutoAspectRatio } from '../library/imageHelpers.ts';
import type { ImageAdapterRequest, Order } from '../providers/provider-adapter.ts';
import { createClient, modelPath, readInline } from './client.ts';

export const FLASH_LITE = 'gemini-3.1-flash-lite-image';
export const VERTEX_IMAGE_MODELS = {
  'vertex-gemini-flash': 'gemini-3.1-flash-image',
  'vertex-gemini-flash-lite': FLASH_LITE,
};
const NO_PICTURE = 'Google Vertex returned no image data';
const SIZES = ['512', '1K', '2K', '4K'];

const readPicture = (dataUrl: string) => ({
  inlineData: readInline(dataUrl, 'Google Vertex expects a base64 data URL.'),
});

export async function generateVertexImage(request: Order<ImageAdapterRequest>) {
  const {
    prompt = '',
    imageBase64Array = [],
    aspectRatio,
    resolution = '',
    modelId = '',
  } = request;
  const model = lookUp(VERTEX_IMAGE_MODELS, modelId);
  if (!model) throw new Failure(`Unsupported Google Vertex image model: ${modelId}`);
  // Pictures beyond the model's limit are dropped without an error. This happens before they are
  // read, so a malformed one among them doesn't stop the order.
  const pictures = imageBase64Array.slice(0, getImageInputLimit(modelId)).map(readPicture);
  // The lite model gets 1K whatever was asked, and so does an order whose size isn't in the list.
  // The match is exact: '2K' is kept, but '2k' becomes 1K.
  const isSized = model !== FLASH_LITE && SIZES.includes(resolution);
  const vertex = createClient(request.apiKey, 'global');
  const order = {
    contents: [{ role: 'user', parts: [{ text: prompt }, ...pictures] }],
    generationConfig: {
      responseModalities: ['TEXT', 'IMAGE'],
      imageConfig: {
        ...(!isAutoAspectRatio(aspectRatio) && { aspectRatio }),
        imageSize: isSized ? resolution : '1K',
      },
    },
  };
  const answer = await vertex.order(`${modelPath(model)}:generateContent`, order, request);
  // Only the first candidate is searched, here and in `describeMissingPicture`.
  const { content } = fieldsOf(listOf(answer.candidates)[0]);
  const made = listOf(fieldsOf(content).parts)
    .map(fieldsOf)
    // The model may also return pictures that belong to its reasoning.
    .filter(({ thought }) => thought !== true)
    .map(({ inlineData }) => fieldsOf(inlineData))
    .find(({ data }) => data);
  if (!made) throw describeMissingPicture(answer);
  // A media type without a known extension is treated as png.
  const extension = extensionForMediaType(textOf(made.mimeType)) ?? 'png';
  return { media: { bytes: Buffer.from(`${made.data}`, 'base64'), extension }, apiModelId: model };
}

/** The error for an answer without a picture. Its reason stands in one of several places. */
function describeMissingPicture({ candidates, promptFeedback }: Fields) {
  const { content, finishReason, finishMessage } = fieldsOf(listOf(candidates)[0]);
  const { blockReason, blockReasonMessage } = fieldsOf(promptFeedback);
  const said = textOf(finishMessage) || textOf(blockReasonMessage);
  // A blocked prompt is explained in `promptFeedback`, a withheld picture in the candidate. The
  // block reason wins if both are there.
  const providerError = { code: blockReason ?? finishReason, message: said };
  const words = listOf(fieldsOf(content).parts).map((part) => textOf(fieldsOf(part).text));
  const answered = words.filter(Boolean).join(' ');
  // The most telling reason comes first: Google's own sentence, then a content rule known only by
  // its code, then what the model wrote in place of a picture, and last the bare message.
  if (said) return new Failure(said, { statusCode: 502, providerError });
  if (isAboutContent({ providerError })) {
    const what = blockReason ? 'refused this prompt' : 'held this picture back';
    return new Failure(`Google's rules ${what}.`, { statusCode: 502, providerError });
  }
  return answered
    ? answeredInWords(NO_PICTURE, answered)
    : new Failure(NO_PICTURE, { statusCode: 502 });
}
