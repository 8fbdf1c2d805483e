/*
 * Settles the page's settings once, when the module is loaded. The shell's come first, then those
 * in the served page, then the build's, and a source is read only if the one before it gives
 * nothing.
 */
import { readAnalyticsSettings } from '../../shared/analytics/settings.ts';
import { type PageSettings, SETTINGS_ELEMENT } from '../../shared/page-bridge.ts';
import { readSignInSettings } from '../../shared/sign-in-settings.ts';
import { withoutTrailingSlashes } from '../../shared/without-trailing-slashes.ts';

/** The settings of the page. They come from the shell or, in a browser, from the backend or the build. */
export const pageSettings = readPageSettings(
  globalThis.window?.morlavex?.settings ?? readServedSettings() ?? readBuildSettings(),
);

function readPageSettings(given: PageSettings): PageSettings {
  return {
    ...given,
    cloudBaseUrl: withoutTrailingSlashes(given.cloudBaseUrl),
    websiteBaseUrl: withoutTrailingSlashes(given.websiteBaseUrl),
    returnScheme: given.returnScheme.trim().replace(/:\/*$/, ''),
  };
}

/**
 * The content is URI-encoded JSON. A missing element or empty content gives undefined, which leads
 * on to the build's settings, but malformed content throws while the module loads.
 */
function readServedSettings(): PageSettings | undefined {
  const element = globalThis.document?.querySelector(`meta[name="${SETTINGS_ELEMENT}"]`);
  const content = element?.getAttribute('content');
  return content ? JSON.parse(decodeURIComponent(content)) : undefined;
}

function readBuildSettings(): PageSettings {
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
