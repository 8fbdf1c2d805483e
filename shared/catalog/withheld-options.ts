interface WithheldOptions {
  aspectRatios?: readonly string[];
  resolutions?: readonly string[];
  durations?: readonly number[];
  transparentBackground?: true;
  /** The most reference images that the service really takes. */
  mostReferenceImages?: number;
}

/** Google's Omni, also behind the gateway. */
const OMNI: WithheldOptions = { mostReferenceImages: 6 };

/** fal gives these the nearest of its own shapes. */
const FAL_SHAPES: WithheldOptions = { aspectRatios: ['3:2', '2:3', '21:9'] };

/**
 * What the catalog lists because stored nodes and other callers may name it, but nobody is offered:
 * the service refuses it, or makes something else.
 */
const WITHHELD_OPTIONS = new Map<string, WithheldOptions>([
  ['gpt-image-2', { transparentBackground: true }],
  ['fal-gpt-image-2', FAL_SHAPES],
  ['fal-ideogram-4-turbo', FAL_SHAPES],
  ['fal-ideogram-4-default', FAL_SHAPES],
  ['fal-ideogram-4-quality', FAL_SHAPES],
  // No more than 2048 × 2048 points.
  ['fal-seedream-5-pro', { resolutions: ['3K', '4K'] }],
  ['vertex-gemini-flash', { aspectRatios: ['9:21'] }],
  ['morlavex-gemini-omni', OMNI],
  ['morlavex-gemini-omni-1.1', OMNI],
  ['vertex-gemini-omni', OMNI],
  // Seven seconds only go on from another clip.
  ['runware-veo-3-1', { durations: [7] }],
  ['runware-veo-3-1-fast', { durations: [7] }],
]);

export const getWithheldOptions = (modelId: string | undefined) =>
  WITHHELD_OPTIONS.get(modelId ?? '') ?? {};
