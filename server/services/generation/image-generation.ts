import { resolveImageToBase64 } from '../../utils/imageHelpers.ts';
import type { ImageRequest } from '../providers/provider.ts';
import { type GenerationKind, textOf, variationsOf } from './handler.ts';
import { requireReadableMedia } from './media-inputs.ts';

const MAX_ACTIVE_MEDIA_INPUTS = 8;

export const imageGeneration: GenerationKind<ImageRequest> = {
  type: 'image',
  defaultModel: 'gemini-pro',
  branchesOf: ({ images }) => [images],
  async prepare({ body }) {
    return {
      images: readInputImages(body.imageBase64),
      variations: variationsOf(body),
      imageQuality: textOf(body.imageQuality),
      transparentBackground: body.transparentBackground === true,
      webSearch: body.webSearch === true,
      imageSearch: body.imageSearch === true,
      thinkingLevel: textOf(body.thinkingLevel),
      previousInteractionId: textOf(body.previousInteractionId),
    };
  },
};

function readInputImages(sent: unknown) {
  const inputs = [sent].flat().slice(0, MAX_ACTIVE_MEDIA_INPUTS).filter(Boolean);
  const images = inputs.map(resolveImageToBase64).filter((image) => image !== null);
  requireReadableMedia(inputs, images);
  return images;
}
