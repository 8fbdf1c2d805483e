import { isProviderKeyName, keyInEnvironment, type ProviderKeyName } from './app-locals.ts';

/** What the terminal says of each key that is missing. */
const WARNINGS: Partial<Record<ProviderKeyName, string>> = {
  GEMINI_API_KEY: 'GEMINI_API_KEY is not set in environment or .env file.',
  OPENAI_API_KEY: 'OPENAI_API_KEY not set. OpenAI GPT Image models will not work.',
  OPENROUTER_API_KEY: 'OPENROUTER_API_KEY not set. OpenRouter media models will not work.',
  FAL_API_KEY: 'FAL_API_KEY not set. Fal AI models will not work.',
  KIE_API_KEY: 'KIE_API_KEY not set. Kie models will not work.',
  XAI_API_KEY: 'XAI_API_KEY not set. Direct xAI models will not work.',
  RUNWARE_API_KEY: 'RUNWARE_API_KEY not set. Runware models will not work.',
  PIKA_API_KEY: 'PIKA_API_KEY not set. Pika API models will not work.',
};

/**
 * Warns about provider keys that are missing in the environment. Keys that the user has saved are
 * not considered.
 */
export function warnOfMissingKeys(
  providers: { keys: ProviderKeyName[] }[],
  environment = process.env,
) {
  const offered = providers.flatMap(({ keys }) => keys);
  for (const name of Object.keys(WARNINGS).filter(isProviderKeyName)) {
    if (!offered.includes(name) || keyInEnvironment(name, environment)) continue;
    console.error(`SERVER WARNING: ${WARNINGS[name]}`);
  }
}
