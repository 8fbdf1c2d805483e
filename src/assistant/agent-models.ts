import {
  MORLAVEX_FLASH_CHAT_MODEL,
  MORLAVEX_LUNA_CHAT_MODEL,
} from '../../shared/morlavex-managed-models.ts';

interface AgentModel {
  id: string;
  label: string;
}

/** The chat models to choose from; the first is the one to begin with. */
export const AGENT_MODEL_OPTIONS: readonly [AgentModel, ...AgentModel[]] = [
  { id: MORLAVEX_LUNA_CHAT_MODEL.gatewayId, label: 'Pro' },
  { id: MORLAVEX_FLASH_CHAT_MODEL.gatewayId, label: 'Flash' },
  { id: 'xiaomi/mimo-v2.5', label: 'Free' },
];

const find = (id: string) => AGENT_MODEL_OPTIONS.find((option) => option.id === id);

/** It can't be made to think harder. */
export const isFreeModel = (id: string) => find(id)?.label === 'Free';

/** Those that the account may use; all of them as long as that isn't known. */
export const listAgentModels = (managedModels?: readonly string[]) =>
  AGENT_MODEL_OPTIONS.filter(({ id }) => managedModels?.includes(id) ?? true);

/** On the button that chooses the model. */
export const agentModelLabel = (id: string) => find(id)?.label ?? (id || 'Select model');

/** As the gateway reports it. */
export const agentModelDisplayName = (name = '') =>
  find(name)?.label ?? (name.replace(/^openrouter\//, '') || 'Selected model');

const KEY = 'morlavex.agent.lastModel.v1';

export const readStoredAgentModel = () =>
  (find(localStorage.getItem(KEY) ?? '') ?? AGENT_MODEL_OPTIONS[0]).id;

export const rememberAgentModel = (id: string) => localStorage.setItem(KEY, id);
