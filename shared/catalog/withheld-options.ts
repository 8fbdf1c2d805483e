interface WithheldOptions {
  aspectRatios?: readonly string[];
  resolutions?: readonly string[];
  durations?: readonly number[];
  transparentBackground?: true;
  /** The number of reference images that the service actually takes. */
  mostReferenceImages?: number;
}

/** For Google's Omni models, including the managed ones. */
const OMNI: WithheldOptions = { mostReferenceImages: 6 };

/** Aspect ratios that fal replaces by the nearest ones of its own. */
const FAL_SHAPES: WithheldOptions = { aspectRatios: ['3:2', '2:3', '21:9'] };

/**
 * Options of the catalog that can't be chosen, because the service refuses or changes them. The catalog
 * keeps them for stored nodes and other callers that use them.
 */
const WITHHELD_OPTIONS = new Map<string, WithheldOptions>([
  ['gpt-image-2', { transparentBackground: true }],
  ['pika-gpt-image-2', { transparentBackground: true }],
  ['fal-gpt-image-2', FAL_SHAPES],
  ['fal-ideogram-4-turbo', FAL_SHAPES],
  ['fal-ideogram-4-default', FAL_SHAPES],
  ['fal-ideogram-4-quality', FAL_SHAPES],
  // The service makes at most 2048 × 2048 pixels.
  ['fal-seedream-5-pro', { resolutions: ['3K', '4K'] }],
  ['vertex-gemini-flash', { aspectRatios: ['9:21'] }],
  ['morlavex-gemini-omni', OMNI],
  ['morlavex-gemini-omni-1.1', OMNI],
  ['vertex-gemini-omni', OMNI],
  // Seven seconds are only possible when extending a clip.
  ['runware-veo-3-1', { durations: [7] }],
  ['runware-veo-3-1-fast', { durations: [7] }],
]);

export const getWithheldOptions = (modelId: string | undefined) =>
  WITHHELD_OPTIONS.get(modelId ?? '') ?? {};
