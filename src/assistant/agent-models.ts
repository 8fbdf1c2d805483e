import {
  MORLAVEX_FLASH_CHAT_MODEL,
  MORLAVEX_LUNA_CHAT_MODEL,
} from '../../shared/morlavex-managed-models.ts';

interface AgentModel {
  id: string;
  label: string;
}

/** The chat models to choose from. The first one is the default. */
export const AGENT_MODEL_OPTIONS: readonly [AgentModel, ...AgentModel[]] = [
  { id: MORLAVEX_LUNA_CHAT_MODEL.gatewayId, label: 'Pro' },
  { id: MORLAVEX_FLASH_CHAT_MODEL.gatewayId, label: 'Flash' },
  { id: 'xiaomi/mimo-v2.5', label: 'Free' },
];

const find = (id: string) => AGENT_MODEL_OPTIONS.find((option) => option.id === id);

/** The free model has no setting for deeper thinking. */
export const isFreeModel = (id: string) => find(id)?.label === 'Free';

/** The models that the account may use; all of them until the account has loaded. */
export const listAgentModels = (managedModels?: readonly string[]) =>
  AGENT_MODEL_OPTIONS.filter(({ id }) => managedModels?.includes(id) ?? true);

/** The model's name on the button that chooses it. */
export const agentModelLabel = (id: string) => find(id)?.label ?? (id || 'Select model');

/** The name to show for a model that the gateway reports. */
export const agentModelDisplayName = (name = '') =>
  find(name)?.label ?? (name.replace(/^openrouter\//, '') || 'Selected model');

const KEY = 'morlavex.agent.lastModel.v1';

export const readStoredAgentModel = () =>
  (find(localStorage.getItem(KEY) ?? '') ?? AGENT_MODEL_OPTIONS[0]).id;

export const rememberAgentModel = (id: string) => localStorage.setItem(KEY, id);
