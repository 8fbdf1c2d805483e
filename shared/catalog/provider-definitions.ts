/*
 * Lists the outside providers as plain data that holds no key itself, only what is needed to ask
 * for one: which fields to fill in and where a key is created. Eight entries get their single
 * field from `apiKey`, so that label and placeholder read alike. The other two write their fields
 * out, one because it takes a pasted JSON document and one because it needs a pair of keys.
 */
import type { ProviderDefinition } from './types.ts';

/**
 * Builds the one field of a provider that needs a plain API key. `name` goes only into the
 * placeholder and may differ from the provider's own name: 'Gemini' gives "Enter Gemini API key"
 * under the provider named Google.
 */
const apiKey = (key: string, name: string) => ({
  key,
  label: 'API Key',
  placeholder: `Enter ${name} API key`,
});

/** The outside providers, for which people use their own keys. */
export const PROVIDERS: ProviderDefinition[] = [
  {
    id: 'google',
    name: 'Google',
    keyFields: [apiKey('GEMINI_API_KEY', 'Gemini')],
    consoleUrl: 'https://aistudio.google.com/apikey',
  },
  {
    id: 'google-vertex',
    name: 'Google Vertex',
    keyFields: [
      {
        key: 'GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON',
        label: 'Service Account JSON',
        placeholder: 'Paste service-account JSON',
      },
    ],
    consoleUrl: 'https://console.cloud.google.com/iam-admin/serviceaccounts',
  },
  {
    id: 'openai',
    name: 'OpenAI',
    keyFields: [apiKey('OPENAI_API_KEY', 'OpenAI')],
    consoleUrl: 'https://platform.openai.com/api-keys',
  },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    keyFields: [apiKey('OPENROUTER_API_KEY', 'OpenRouter')],
    consoleUrl: 'https://openrouter.ai/settings/keys',
  },
  {
    id: 'kling',
    name: 'Kling AI',
    keyFields: [
      { key: 'KLING_ACCESS_KEY', label: 'Access Key', placeholder: 'Enter Kling access key' },
      { key: 'KLING_SECRET_KEY', label: 'Secret Key', placeholder: 'Enter Kling secret key' },
    ],
    consoleUrl: 'https://app.klingai.com/global/dev',
  },
  {
    id: 'fal',
    name: 'Fal AI',
    keyFields: [apiKey('FAL_API_KEY', 'Fal AI')],
    consoleUrl: 'https://fal.ai/dashboard/keys',
  },
  {
    id: 'kie',
    name: 'Kie',
    keyFields: [apiKey('KIE_API_KEY', 'Kie')],
    consoleUrl: 'https://kie.ai/api-key',
  },
  {
    id: 'xai',
    name: 'xAI',
    keyFields: [apiKey('XAI_API_KEY', 'xAI')],
    consoleUrl: 'https://console.x.ai',
  },
  {
    id: 'runware',
    name: 'Runware',
    keyFields: [apiKey('RUNWARE_API_KEY', 'Runware')],
    consoleUrl: 'https://my.runware.ai/keys',
  },
  {
    id: 'pika',
    name: 'Pika API',
    keyFields: [apiKey('PIKA_API_KEY', 'Pika')],
    consoleUrl: 'https://pika.art',
  },
];
