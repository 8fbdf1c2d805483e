import { randomBytes } from 'node:crypto';
import { Refusal } from '../http/call.ts';
import type { Account, GatewayScope } from './account.ts';

const CHAT_MODELS = [
  'morlavex/vertex/gemini-3.6-flash',
  'morlavex/openai/gpt-5.6-luna',
  'morlavex/openrouter/glm-5.3-flash-nitro',
];
const MEDIA_MODELS = [
  'morlavex/vertex/nano-banana-2',
  'morlavex/vertex/nano-banana-2-lite',
  'morlavex/vertex/veo-3.1-fast',
  'morlavex/vertex/veo-3.1-lite',
  'morlavex/vertex/gemini-omni',
  'morlavex/vertex/gemini-omni-1.1',
];
/** The models that users can choose. */
export const MANAGED_MODELS = [...CHAT_MODELS, ...MEDIA_MODELS];

/** The models that each gateway key may call. Some are used only by the application itself. */
export const MODELS_BY_SCOPE: Record<GatewayScope, string[]> = {
  chat: [
    ...CHAT_MODELS,
    'morlavex/openai/gpt-5.6-luna-pro',
    'openrouter/deepseek/deepseek-v4-flash-0731',
    'xiaomi/mimo-v2.5',
    'xiaomi/mimo-v2.5-pro',
  ],
  media: [...MEDIA_MODELS, 'morlavex/vertex/gemini-2.5-flash-lite'],
  reve: ['fal-remove-background', 'fal-upscale-crisp', 'fal-outpaint-bria'],
};
const SCOPES = Object.keys(MODELS_BY_SCOPE) as GatewayScope[];

/**
 * The account's access to the model gateway, with one key for each scope. Missing keys are created.
 */
export function managedProvider(account: Account, gatewayUrl: string | undefined) {
  if (!gatewayUrl) {
    return {
      status: 'temporarily_unavailable',
      error: 'The sandbox has no model gateway yet',
      retryAfterMs: 3_600_000,
    };
  }
  const credentials = Object.fromEntries(
    SCOPES.map((scope) => [
      scope,
      { apiKey: gatewayKey(account, scope), models: MODELS_BY_SCOPE[scope] },
    ]),
  );
  return {
    status: 'ready',
    baseUrl: gatewayUrl,
    userId: account.id,
    managedModels: MANAGED_MODELS,
    credentials,
  };
}

export function gatewayKey({ gatewayKeys }: Account, scope: GatewayScope) {
  gatewayKeys[scope] ??= { apiKey: newKey() };
  return gatewayKeys[scope].apiKey;
}

/**
 * Replaces one key. A request that is repeated, because its answer was lost, replaces it only once.
 */
export function repairKey({ gatewayKeys }: Account, wanted: string, recoveryId: string) {
  const scope = SCOPES.find((one) => one === wanted);
  if (!scope) throw new Refusal(400, `Unknown key scope ${wanted}`);
  if (recoveryId && gatewayKeys[scope]?.recoveryId === recoveryId) return;
  gatewayKeys[scope] = { apiKey: newKey(), ...(recoveryId ? { recoveryId } : {}) };
}

const newKey = () => `sk-sandbox-${randomBytes(18).toString('hex')}`;
