export interface ModelExtraCapabilities {
  webSearch?: true;
  /** The available levels. The first one is the default. */
  thinkingLevels?: readonly ('low' | 'high')[];
  /** The provider can continue from a picture that it has made before. */
  statefulInteraction?: true;
  webSearchVideoModes?: readonly string[];
  autoCrop?: true;
}

const MODEL_EXTRA_CAPABILITIES = new Map<string, ModelExtraCapabilities>([
  ['gemini-pro', { webSearch: true, statefulInteraction: true }],
  ['gemini-flash', { webSearch: true, thinkingLevels: ['low', 'high'], statefulInteraction: true }],
  ['gemini-flash-lite', { thinkingLevels: ['low', 'high'], statefulInteraction: true }],
  ['gemini-omni', { statefulInteraction: true }],
  ['fal-flux-3-video-draft', { statefulInteraction: true }],
  ['runware-flux-3-video-draft', { statefulInteraction: true }],
  ['kie-seedance-2', { webSearch: true }],
  ['kie-seedance-2-5', { webSearch: true }],
  ['kie-seedance-2-fast', { webSearch: true, webSearchVideoModes: ['text-to-video'] }],
]);

/** The options of a model that aren't in its catalog entry. Managed models have none. */
export const getModelExtraCapabilities = (modelId: string | undefined): ModelExtraCapabilities =>
  MODEL_EXTRA_CAPABILITIES.get(modelId?.trim().toLowerCase() ?? '') ?? {};

export function isModelWebSearchAvailable(modelId: string | undefined, videoMode?: string) {
  const { webSearch, webSearchVideoModes } = getModelExtraCapabilities(modelId);
  if (!webSearch) return false;
  return !webSearchVideoModes || webSearchVideoModes.includes(videoMode ?? '');
}
