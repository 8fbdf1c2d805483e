interface KeyWarning {
  provider: string;
  isMissing(environment: NodeJS.ProcessEnv): boolean;
  warning: string;
}

const WARNINGS: KeyWarning[] = [
  {
    provider: 'google',
    isMissing: (environment) => !environment.GEMINI_API_KEY,
    warning: 'GEMINI_API_KEY is not set in environment or .env file.',
  },
  {
    provider: 'kling',
    isMissing: (environment) => !environment.KLING_ACCESS_KEY || !environment.KLING_SECRET_KEY,
    warning: 'KLING_ACCESS_KEY or KLING_SECRET_KEY not set. Kling AI models will not work.',
  },
  {
    provider: 'openai',
    isMissing: (environment) => !environment.OPENAI_API_KEY,
    warning: 'OPENAI_API_KEY not set. OpenAI GPT Image models will not work.',
  },
  {
    provider: 'openrouter',
    isMissing: (environment) => !environment.OPENROUTER_API_KEY && !environment.OPENROUTER_KEY,
    warning: 'OPENROUTER_API_KEY not set. OpenRouter media models will not work.',
  },
  {
    provider: 'fal',
    isMissing: (environment) => !environment.FAL_API_KEY,
    warning: 'FAL_API_KEY not set. Fal AI models will not work.',
  },
  {
    provider: 'kie',
    isMissing: (environment) => !environment.KIE_API_KEY,
    warning: 'KIE_API_KEY not set. Kie models will not work.',
  },
  {
    provider: 'xai',
    isMissing: (environment) => !environment.XAI_API_KEY,
    warning: 'XAI_API_KEY not set. Direct xAI models will not work.',
  },
  {
    provider: 'runware',
    isMissing: (environment) => !environment.RUNWARE_API_KEY,
    warning: 'RUNWARE_API_KEY not set. Runware models will not work.',
  },
  {
    provider: 'pika',
    isMissing: (environment) => !environment.PIKA_API_KEY,
    warning: 'PIKA_API_KEY not set. Pika API models will not work.',
  },
];

/**
 * Warns about provider keys that are missing in the environment. Keys that the user has saved are
 * not considered.
 */
export function warnOfMissingKeys(providers: { id: string }[], environment = process.env) {
  for (const { provider, isMissing, warning } of WARNINGS) {
    const isOffered = providers.some(({ id }) => id === provider);
    if (isOffered && isMissing(environment)) console.error(`SERVER WARNING: ${warning}`);
  }
}
