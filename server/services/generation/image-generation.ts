/*
 * Supplies what the shared generation handler needs to know about images: how to check the body,
 * which provider branch to search and how to turn the request into adapter fields. Inputs are read
 * here, before anything is sent to the provider.
 */
import { MAX_CONNECTED_INPUTS } from '../../../shared/catalog/common.ts';
import type { ImageGenerationRequest } from '../../../shared/generation-requests.ts';
import type { OrderField } from '../../../shared/generation-settings.ts';
import type { ImageAdapterRequest } from '../providers/provider-adapter.ts';
import { readInputs } from './media-inputs.ts';
import type { GenerationKind } from './node-run.ts';

/** No service here takes them. */
type KlingSetting = Extract<OrderField<'image'>, `kling${string}`>;

export const imageGeneration: GenerationKind<ImageGenerationRequest, ImageAdapterRequest> = {
  type: 'image',
  defaultModel: 'gemini-pro',
  async read(body) {
    // The validator comes with the first request, since it would hold up the start.
    const { imageGenerationRequest } = await import('../../../shared/generation-requests.ts');
    return imageGenerationRequest.parse(body);
  },
  modelOf: ({ imageModel }) => imageModel,
  branchesOf: ({ images }) => [images],
  async prepare({ sent }) {
    const { aspectRatio, resolution, imageQuality, thinkingLevel, previousInteractionId } = sent;
    // Inputs beyond the limit are dropped without an error. An order without pictures stays
    // undefined here and becomes an empty list in readInputs.
    const inputs = sent.imageBase64?.slice(0, MAX_CONNECTED_INPUTS);
    // The satisfies clause makes the type check fail when an image order field is added but not
    // passed on here.
    const settings = {
      aspectRatio,
      resolution,
      imageQuality,
      thinkingLevel,
      variations: sent.variations ?? 1,
      transparentBackground: sent.transparentBackground === true,
      webSearch: sent.webSearch === true,
    } satisfies Record<Exclude<OrderField<'image'>, KlingSetting>, unknown>;
    return {
      ...settings,
      previousInteractionId,
      imageBase64Array: await readInputs(inputs, 'image', 'Connected picture'),
      imageSearch: sent.imageSearch === true,
    };
  },
};
