import { cloudBaseUrl } from '../server/utils/cloud-base-url.ts';

/**
 * The settings that are packed into the installed application. Everybody can read them there, so this
 * list must contain no secrets.
 */
const PUBLIC_SETTINGS = [
  'APP_BACKEND_BASE_URL',
  'APP_CLOUD_BASE_URL',
  'APP_WEBSITE_BASE_URL',
  'APP_UPDATE_BASE_URL',
  'APP_DESKTOP_DEEP_LINK_SCHEME',
  'APP_SIGN_IN_API_KEY',
  'APP_SIGN_IN_AUTH_DOMAIN',
  'APP_SIGN_IN_PROJECT_ID',
  'APP_SIGN_IN_APP_ID',
  'APP_SIGN_IN_MESSAGING_SENDER_ID',
  'APP_SIGN_IN_STORAGE_BUCKET',
  'APP_SIGN_IN_SERVICE_URL',
  'POSTHOG_API_KEY',
  'POSTHOG_PROJECT_TOKEN',
  'POSTHOG_API_URL',
  'POSTHOG_HOST',
  'POSTHOG_UI_HOST',
  'MORLAVEX_XAI_CLIENT_ID',
  'MORLAVEX_XAI_BILLING_URL',
  'MORLAVEX_PIKA_API_URL',
];

const SIGN_IN_SETTINGS = ['API_KEY', 'AUTH_DOMAIN', 'PROJECT_ID', 'APP_ID', 'MESSAGING_SENDER_ID'];

/** Warns about missing settings without which nobody can sign in. */
export function warnOfMissingSignIn() {
  const names = SIGN_IN_SETTINGS.map((name) => `APP_SIGN_IN_${name}`);
  const missing = names.filter((name) => !process.env[name]);
  if (!cloudBaseUrl()) missing.unshift('APP_BACKEND_BASE_URL');
  if (missing.length > 0) console.warn(`Nobody can sign in without ${missing.join(', ')}.`);
}

/** The public settings of an environment, as the text of an environment file. */
export const publicSettings = (env: NodeJS.ProcessEnv) =>
  PUBLIC_SETTINGS.flatMap((name) => (env[name] ? `${name}='${env[name]}'\n` : [])).join('');
