import { join } from 'node:path';
import { fieldsOf, textOf } from '../../../shared/fields.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { configFolder } from '../../application-folder.ts';
import { readSecretJson } from '../../utils/secret-json.ts';
import {
  type ManagedModelOptions,
  modelNameOf,
  normalizeManagedModelName,
} from './model-options.ts';

const LOCAL_GATEWAY = 'http://127.0.0.1:4000';

/** The settings of a gateway on the developer's own computer. They are read with each call. */
export function resolveNewAgentRuntimeConfig(options: ManagedModelOptions = {}) {
  const { LITELLM_API_KEY, LITELLM_VIRTUAL_KEY, LITELLM_BASE_URL } = process.env;
  const saved = savedSettings();
  const firstText = (...texts: unknown[]) => texts.map(textOf).find(Boolean) ?? '';
  return {
    apiKey: firstText(LITELLM_API_KEY, LITELLM_VIRTUAL_KEY, saved.LITELLM_API_KEY),
    baseURL: withoutTrailingSlashes(
      firstText(LITELLM_BASE_URL, saved.LITELLM_BASE_URL, LOCAL_GATEWAY),
    ),
    modelName: normalizeManagedModelName(modelNameOf(options), options),
  };
}

function savedSettings() {
  try {
    return fieldsOf(readSecretJson(join(configFolder(), 'api-keys.json')).litellm);
  } catch {
    return {};
  }
}

/**
 * Whether a local gateway may be used. Installed applications use one only if the environment
 * allows it.
 */
export function mayUseLocalGateway() {
  const { MORLAVEX_ALLOW_LOCAL_LITELLM_FALLBACK, APP_ENV, NODE_ENV } = process.env;
  const deployment = (APP_ENV || NODE_ENV || 'local').trim().toLowerCase();
  return (
    MORLAVEX_ALLOW_LOCAL_LITELLM_FALLBACK === 'true' || !['production', 'prod'].includes(deployment)
  );
}
