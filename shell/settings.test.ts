import { expect, test } from 'vitest';
import { fromArguments, toArgument } from './page-settings-argument.ts';
import { readShellSettings } from './settings.ts';

const env = {
  APP_DESKTOP_DEEP_LINK_SCHEME: 'other',
  APP_CLOUD_BASE_URL: 'https://cloud.example',
  APP_DEVELOPMENT_EMAIL: 'dev@example.com',
  APP_DEVELOPMENT_PASSWORD: 'p"ä %',
};

test('an installed application never holds the development account', () => {
  const installed = readShellSettings(env, true);
  expect(installed).toMatchObject({ displayName: 'Morlavex', isDevelopmentRun: false });
  expect(installed.page.developmentAccount).toBeUndefined();
  expect(installed.page.returnScheme).toBe('other');
});

test('the page finds its settings among the arguments of its process', () => {
  const { page } = readShellSettings(env, false);
  expect(fromArguments(['--type=renderer', toArgument(page)])).toEqual({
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
    developmentAccount: { email: 'dev@example.com', password: 'p"ä %' },
  });
});
