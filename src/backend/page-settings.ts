import { readAnalyticsSettings } from '../../shared/analytics/settings.ts';
import type { PageSettings } from '../../shared/page-bridge.ts';
import { readSignInSettings } from '../../shared/sign-in-settings.ts';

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

function withoutTrailingSlashes(address: string) {
  return address.trim().replace(/\/+$/, '');
}

function settingsOfTheBuild(): PageSettings {
  const env = import.meta.env;
  return {
    signIn: readSignInSettings(env),
    cloudBaseUrl: env.APP_BACKEND_BASE_URL ?? '',
    websiteBaseUrl: env.APP_WEBSITE_BASE_URL ?? '',
    returnScheme: 'morlavex',
    analytics: readAnalyticsSettings(env),
    // Built pages are not given these.
    developmentAccount:
      import.meta.env.DEV && env.APP_DEVELOPMENT_EMAIL && env.APP_DEVELOPMENT_PASSWORD
        ? { email: env.APP_DEVELOPMENT_EMAIL, password: env.APP_DEVELOPMENT_PASSWORD }
        : undefined,
  };
}
