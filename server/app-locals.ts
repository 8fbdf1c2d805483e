import { join } from 'node:path';
import { messageOf } from '../shared/failure.ts';
import { isObject } from '../shared/fields.ts';
import { readSecretJson, type Section } from './utils/secret-json.ts';

/**
 * The names under which provider keys are saved, each with the environment variables that may hold
 * the key instead. No other name is ever taken as a key: it would reach the process environment.
 */
const PROVIDER_KEYS = {
  GEMINI_API_KEY: ['GEMINI_API_KEY'],
  GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON: [],
  KLING_ACCESS_KEY: ['KLING_ACCESS_KEY'],
  KLING_SECRET_KEY: ['KLING_SECRET_KEY'],
  OPENAI_API_KEY: ['OPENAI_API_KEY'],
  OPENROUTER_API_KEY: ['OPENROUTER_API_KEY', 'OPENROUTER_KEY'],
  FAL_API_KEY: ['FAL_API_KEY'],
  KIE_API_KEY: ['KIE_API_KEY'],
  XAI_API_KEY: ['XAI_API_KEY'],
  RUNWARE_API_KEY: ['RUNWARE_API_KEY'],
  PIKA_API_KEY: ['PIKA_API_KEY'],
} as const satisfies Record<string, readonly string[]>;

export type ProviderKeyName = keyof typeof PROVIDER_KEYS;

/** The key that the environment holds under one of its names. */
export const keyInEnvironment = (name: ProviderKeyName, environment: NodeJS.ProcessEnv) =>
  PROVIDER_KEYS[name].map((variable) => environment[variable]).find(Boolean);

export const isProviderKeyName = (name: string): name is ProviderKeyName =>
  Object.hasOwn(PROVIDER_KEYS, name);

/** The settings that all parts of the backend share: provider keys and the library's folders. */
export type AppLocals = Partial<Record<ProviderKeyName, string>> & {
  LIBRARY_DIR: string;
  IMAGES_DIR: string;
  VIDEOS_DIR: string;
  AUDIOS_DIR: string;
};

export function createAppLocals(
  { libraryDir, configDir }: { libraryDir: string; configDir: string },
  environment = process.env,
): AppLocals {
  const appLocals: AppLocals = {
    LIBRARY_DIR: libraryDir,
    IMAGES_DIR: join(libraryDir, 'images'),
    VIDEOS_DIR: join(libraryDir, 'videos'),
    AUDIOS_DIR: join(libraryDir, 'audios'),
  };
  for (const name of Object.keys(PROVIDER_KEYS).filter(isProviderKeyName)) {
    const key = keyInEnvironment(name, environment);
    if (key) appLocals[name] = key;
  }
  loadSavedKeys(join(configDir, 'api-keys.json'), appLocals, environment);
  return appLocals;
}

/**
 * Loads the saved keys. They replace those from the environment, and are also written into the
 * environment for client libraries that read them there.
 */
function loadSavedKeys(file: string, appLocals: AppLocals, environment: NodeJS.ProcessEnv) {
  const complain = (reason: string) =>
    console.error('[Startup] Failed to load config/api-keys.json:', reason);
  try {
    const sections = Object.entries(readSecretJson(file));
    for (const [provider, section] of sections) {
      if (!isObject(section)) complain(`The section "${provider}" is damaged`);
      else takeKeys(section, appLocals, environment);
    }
    if (sections.length) console.log('[Startup] Loaded API keys from config/api-keys.json');
  } catch (error) {
    complain(messageOf(error));
  }
}

function takeKeys(section: Section, appLocals: AppLocals, environment: NodeJS.ProcessEnv) {
  for (const [name, key] of Object.entries(section)) {
    if (!isProviderKeyName(name) || typeof key !== 'string' || !key) continue;
    appLocals[name] = key;
    environment[name] = key;
  }
}
