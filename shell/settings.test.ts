/*
 * Checks how the shell's settings come out of environment variables, and how the page's share of
 * them travels to the page's process as one command-line argument. Each test reads a stubbed
 * environment afresh, because the settings are computed at the call and not at import.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pageSettingsFromArguments, pageSettingsToArgument } from './page-settings-argument.ts';
import { readShellSettings } from './settings.ts';

/**
 * Both parts of the development account are filled in, so only the packaged flag can turn it off.
 * The trailing slashes are there to be removed.
 */
const environment = {
  NODE_ENV: '',
  APP_DESKTOP_DEEP_LINK_SCHEME: 'other',
  APP_BACKEND_BASE_URL: '',
  APP_CLOUD_BASE_URL: 'https://cloud.example/',
  POSTHOG_API_URL: 'http://127.0.0.1:9/',
  POSTHOG_PROJECT_TOKEN: 'token',
  POSTHOG_UI_HOST: 'https://look.example',
  APP_DEVELOPMENT_EMAIL: 'dev@example.com',
  APP_DEVELOPMENT_PASSWORD: 'p"ä %',
};

beforeEach(() => {
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
});
afterEach(() => {
  vi.unstubAllEnvs();
});

test('an installed application never holds the development account', () => {
  const installed = readShellSettings(true);
  expect(installed).toMatchObject({ displayName: 'Morlavex', isDevelopmentRun: false });
  expect(installed.page.hasDevelopmentAccount).toBe(false);
  expect(installed.page.returnScheme).toBe('other');
});

// The environment asks for the scheme "other", but an unpackaged run keeps "morlavex-dev".
test('the page finds its settings, but no account, among the arguments of its process', () => {
  const { page } = readShellSettings(false);
  expect(pageSettingsFromArguments(['--type=renderer', pageSettingsToArgument(page)])).toEqual({
    signIn: {
      apiKey: '',
      authDomain: '',
      projectId: '',
      appId: '',
      messagingSenderId: '',
      storageBucket: '',
    },
    cloudBaseUrl: 'https://cloud.example',
    websiteBaseUrl: '',
    returnScheme: 'morlavex-dev',
    analytics: { token: 'token', apiUrl: 'http://127.0.0.1:9', uiHost: 'https://look.example' },
    hasDevelopmentAccount: true,
  });
});
