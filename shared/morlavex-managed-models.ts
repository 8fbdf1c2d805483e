/** The models that a signed-in user reaches through the managed gateway, without keys of their own. */
export interface ManagedModel {
  readonly id: string;
  readonly name: string;
  readonly gatewayId: string;
  readonly kind: 'chat' | 'image' | 'video';
}

export interface ManagedMediaModel extends ManagedModel {
  readonly kind: 'image' | 'video';
  /** The catalog id of the provider's model that has the same capabilities. */
  readonly capabilityModelId: string;
}

export const MORLAVEX_PROVIDER_ID = 'morlavex';

/** What the window says wherever the account pays and not a key of the person. */
export const MORLAVEX_PAYS = 'Your Morlavex account pays for it.';

const chatModel = (model: Omit<ManagedModel, 'kind'>) =>
  Object.freeze<ManagedModel>({ ...model, kind: 'chat' });
const mediaModel = (model: ManagedMediaModel) => Object.freeze(model);

export const MORLAVEX_CHAT_MODEL = chatModel({
  id: 'morlavex-gemini-3.6-flash',
  name: 'Gemini 3.6 Flash',
  gatewayId: 'morlavex/vertex/gemini-3.6-flash',
});
export const MORLAVEX_LUNA_CHAT_MODEL = chatModel({
  id: 'morlavex-gpt-5.6-luna',
  name: 'GPT-5.6 Luna',
  gatewayId: 'morlavex/openai/gpt-5.6-luna',
});
export const MORLAVEX_FLASH_CHAT_MODEL = chatModel({
  id: 'morlavex-glm-5.3-flash-nitro',
  name: 'Flash',
  gatewayId: 'morlavex/openrouter/glm-5.3-flash-nitro',
});

export const MORLAVEX_IMAGE_MODEL = mediaModel({
  id: 'morlavex-nano-banana-2',
  name: 'Image',
  gatewayId: 'morlavex/vertex/nano-banana-2',
  capabilityModelId: 'gemini-flash',
  kind: 'image',
});
export const MORLAVEX_IMAGE_LITE_MODEL = mediaModel({
  id: 'morlavex-nano-banana-2-lite',
  name: 'Image Lite',
  gatewayId: 'morlavex/vertex/nano-banana-2-lite',
  capabilityModelId: 'gemini-flash-lite',
  kind: 'image',
});
export const MORLAVEX_VIDEO_MODEL = mediaModel({
  id: 'morlavex-veo-3.1-fast',
  name: 'Video Fast',
  gatewayId: 'morlavex/vertex/veo-3.1-fast',
  capabilityModelId: 'veo-3.1-fast',
  kind: 'video',
});
export const MORLAVEX_VIDEO_LITE_MODEL = mediaModel({
  id: 'morlavex-veo-3.1-lite',
  name: 'Video Lite',
  gatewayId: 'morlavex/vertex/veo-3.1-lite',
  capabilityModelId: 'veo-3.1-lite',
  kind: 'video',
});
export const MORLAVEX_VIDEO_OMNI_MODEL = mediaModel({
  id: 'morlavex-gemini-omni',
  name: 'Video Omni',
  gatewayId: 'morlavex/vertex/gemini-omni',
  capabilityModelId: 'gemini-omni',
  kind: 'video',
});
export const MORLAVEX_VIDEO_OMNI_1_1_MODEL = mediaModel({
  id: 'morlavex-gemini-omni-1.1',
  name: 'Video Omni 1.1',
  gatewayId: 'morlavex/vertex/gemini-omni-1.1',
  capabilityModelId: 'gemini-omni',
  kind: 'video',
});

export const MORLAVEX_MANAGED_CHAT_MODELS: readonly ManagedModel[] = Object.freeze([
  MORLAVEX_CHAT_MODEL,
  MORLAVEX_LUNA_CHAT_MODEL,
  MORLAVEX_FLASH_CHAT_MODEL,
]);

export const MORLAVEX_MANAGED_MEDIA_MODELS: readonly ManagedMediaModel[] = Object.freeze([
  MORLAVEX_IMAGE_MODEL,
  MORLAVEX_IMAGE_LITE_MODEL,
  MORLAVEX_VIDEO_MODEL,
  MORLAVEX_VIDEO_LITE_MODEL,
  MORLAVEX_VIDEO_OMNI_MODEL,
  MORLAVEX_VIDEO_OMNI_1_1_MODEL,
]);

/** The sizes in which the managed gateway can return an edited picture, by aspect ratio. */
export const MANAGED_EDIT_SIZES: Readonly<Record<string, string>> = {
  '1:1': '1024x1024',
  '16:9': '1792x1024',
  '9:16': '1024x1792',
  '4:3': '1280x896',
  '3:4': '896x1280',
};

const mediaModels = new Map(MORLAVEX_MANAGED_MEDIA_MODELS.map((model) => [model.id, model]));
const idOf = (modelId: unknown) => String(modelId ?? '').trim();

/**
 * The managed model with exactly this id. Aliases are not accepted, since they belong to models of
 * other providers.
 */
export const getMorlavexManagedMediaModel = (modelId: unknown) =>
  mediaModels.get(idOf(modelId)) ?? null;

export const isMorlavexManagedMediaModel = (modelId: unknown) => mediaModels.has(idOf(modelId));

export const getMorlavexGatewayModel = (modelId: unknown) =>
  getMorlavexManagedMediaModel(modelId)?.gatewayId ?? null;

export const isMorlavexOmniModel = (modelId: unknown) =>
  [MORLAVEX_VIDEO_OMNI_MODEL.id, MORLAVEX_VIDEO_OMNI_1_1_MODEL.id].includes(idOf(modelId));
