import { readAnalyticsSettings } from '../../shared/analytics/settings.ts';
import type { DevelopmentAccount } from '../../shared/contracts/shell.ts';
import type { PageSettings } from '../../shared/page-bridge.ts';
import { readSignInSettings } from '../../shared/sign-in-settings.ts';
import { withoutTrailingSlashes } from '../../shared/without-trailing-slashes.ts';
import { callShell } from './shell.ts';

/** What the page has to know of its surroundings: from the shell, or built in for the browser. */
export const pageSettings = readPageSettings(
  globalThis.window?.morlavex?.settings ?? settingsOfTheBuild(),
);

function readPageSettings(given: PageSettings): PageSettings {
  return {
    ...given,
    cloudBaseUrl: withoutTrailingSlashes(given.cloudBaseUrl),
    websiteBaseUrl: withoutTrailingSlashes(given.websiteBaseUrl),
    returnScheme: given.returnScheme.trim().replace(/:\/*$/, ''),
  };
}

function settingsOfTheBuild(): PageSettings {
  const env = import.meta.env;
  return {
    signIn: readSignInSettings(env),
    cloudBaseUrl: env.APP_BACKEND_BASE_URL ?? '',
    websiteBaseUrl: env.APP_WEBSITE_BASE_URL ?? '',
    returnScheme: 'morlavex',
    analytics: readAnalyticsSettings(env),
    hasDevelopmentAccount: Boolean(env.APP_DEVELOPMENT_EMAIL && env.APP_DEVELOPMENT_PASSWORD),
  };
}

/** Asked for apart from the settings: those stand among the arguments of the page's process. */
export async function readDevelopmentAccount(): Promise<DevelopmentAccount> {
  if (window.morlavex) return callShell('development-account');
  // Built pages are not given these.
  return {
    email: import.meta.env.APP_DEVELOPMENT_EMAIL ?? '',
    password: import.meta.env.APP_DEVELOPMENT_PASSWORD ?? '',
  };
}
