export interface ModelExtraCapabilities {
  webSearch?: true;
  /** The first one is the default. */
  thinkingLevels?: readonly ('low' | 'high')[];
  /** The provider can go on from the picture that it made before. */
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

/** What a model offers beyond its catalog entry. The managed gateway takes nothing of the kind. */
export const getModelExtraCapabilities = (modelId: string | undefined): ModelExtraCapabilities =>
  MODEL_EXTRA_CAPABILITIES.get(modelId?.trim().toLowerCase() ?? '') ?? {};

export function isModelWebSearchAvailable(modelId: string | undefined, videoMode?: string) {
  const { webSearch, webSearchVideoModes } = getModelExtraCapabilities(modelId);
  if (!webSearch) return false;
  return !webSearchVideoModes || webSearchVideoModes.includes(videoMode ?? '');
}
