import type { AgentModelOptions } from '../../../shared/agent/run.ts';
import { textOf } from '../../../shared/fields.ts';
import {
  MORLAVEX_FLASH_CHAT_MODEL,
  MORLAVEX_LUNA_CHAT_MODEL,
  MORLAVEX_MANAGED_MEDIA_MODELS,
} from '../../../shared/morlavex-managed-models.ts';

/** The options of a call to a managed model, and the account that pays for it. */
export interface ManagedModelOptions extends AgentModelOptions {
  /** Another name for `modelName`, which has priority. */
  model?: string;
  idToken?: string;
  userId?: string;
  chatId?: string;
  generationId?: string;
  userMessageOrder?: number;
  usageRequestId?: string;
  intent?: string;
  turnIntent?: string;
  /**
   * Whether the user has accepted the assistant's data agreement, so that the call may be recorded.
   */
  captureAgentData?: boolean;
  signal?: AbortSignal;
}

const DEFAULT_MODEL = 'xiaomi/mimo-v2.5';
const DEFAULT_PRO_MODEL = 'xiaomi/mimo-v2.5-pro';
const LUNA_MODEL = MORLAVEX_LUNA_CHAT_MODEL.gatewayId;
const LUNA_PRO_MODEL = `${LUNA_MODEL}-pro`;
export const VIDEO_PERCEPTION_MODEL = 'morlavex/vertex/gemini-2.5-flash-lite';

const OPENROUTER = 'openrouter/';
const reachedThroughOpenRouter = ['deepseek/deepseek-v4-flash-0731'];
const mediaScopeModels = [
  ...MORLAVEX_MANAGED_MEDIA_MODELS.map(({ gatewayId }) => gatewayId),
  VIDEO_PERCEPTION_MODEL,
];

export const modelNameOf = ({ modelName, model }: ManagedModelOptions) => modelName || model;

/** The gateway's name of the model. */
export function normalizeManagedModelName(name: unknown, options: ManagedModelOptions = {}) {
  const given = textOf(name);
  if (!given) return DEFAULT_MODEL;
  if (given === LUNA_MODEL && (options.dazoRedaring || isDeep(options.reasoning))) {
    return LUNA_PRO_MODEL;
  }
  if ([DEFAULT_MODEL, DEFAULT_PRO_MODEL].includes(given) || given.startsWith(OPENROUTER)) {
    return given;
  }
  if (reachedThroughOpenRouter.includes(given)) return OPENROUTER + given;
  return /mimo/i.test(given) ? DEFAULT_MODEL : given;
}

/** The kind of key that the model requires. */
export const keyScopeOf = (gatewayModel: string) =>
  mediaScopeModels.includes(gatewayModel) ? 'media' : 'chat';

export const isOpenRouterModel = (gatewayModel: string) =>
  gatewayModel.startsWith(OPENROUTER) || gatewayModel === MORLAVEX_FLASH_CHAT_MODEL.gatewayId;

export const isFlashModel = (name: unknown) =>
  [MORLAVEX_FLASH_CHAT_MODEL.gatewayId, MORLAVEX_FLASH_CHAT_MODEL.id].includes(textOf(name));

const PROVIDER_DEFAULT = 'provider-default';
const reasoningLevels = [
  PROVIDER_DEFAULT,
  'none',
  'minimal',
  'low',
  'medium',
  'high',
  'max',
  'xhigh',
];
const isDeep = (level: string | undefined) => level === 'high' || level === 'xhigh';

export const isReasoningLevelChosen = (level: string | undefined): level is string =>
  Boolean(level) && level !== PROVIDER_DEFAULT;

/** The reasoning level, and whether it counts as deep reasoning. */
export function normalizeNewAgentModelOptions(options: ManagedModelOptions = {}) {
  const isFlash = isFlashModel(modelNameOf(options));
  const reasoning = reasoningLevel(options, isFlash);
  return {
    reasoning,
    dazoRedaring: isFlash
      ? reasoning === 'max' || Boolean(options.dazoRedaring)
      : isDeep(reasoning),
  };
}

function reasoningLevel({ reasoning, dazoRedaring }: ManagedModelOptions, isFlash: boolean) {
  const level = isReasoningLevelChosen(reasoning)
    ? reasoning
    : isFlash || dazoRedaring
      ? 'high'
      : PROVIDER_DEFAULT;
  if (isFlash && dazoRedaring && level === 'high') return 'max';
  if (reasoningLevels.includes(level)) return level;
  return isFlash ? 'high' : PROVIDER_DEFAULT;
}

/** The reasoning option of a streamed call; empty to let the provider decide. */
export function getNewAgentStreamOptions(options: ManagedModelOptions = {}) {
  const { reasoning } = normalizeNewAgentModelOptions(options);
  return isReasoningLevelChosen(reasoning) ? { reasoning } : {};
}
