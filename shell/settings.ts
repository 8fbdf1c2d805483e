import { cloudBaseUrl } from '../server/utils/cloud-base-url.ts';
import { readAnalyticsSettings } from '../shared/analytics/settings.ts';
import type { PageSettings } from '../shared/page-bridge.ts';
import { readSignInSettings } from '../shared/sign-in-settings.ts';
import { withoutTrailingSlashes } from '../shared/without-trailing-slashes.ts';

/** Reads the shell's settings from the environment. */
export function readShellSettings(isPackaged: boolean) {
  const { env } = process;
  const pageUrl = env.MORLAVEX_PAGE_URL || undefined;
  const deepLinkScheme = isPackaged
    ? env.APP_DESKTOP_DEEP_LINK_SCHEME || 'morlavex'
    : 'morlavex-dev';

  return {
    displayName: isPackaged ? 'Morlavex' : 'Morlavex Dev',
    isDevelopmentRun: !isPackaged || env.NODE_ENV === 'development' || pageUrl !== undefined,
    isSingleInstance: env.NODE_ENV !== 'test' && env.E2E_DISABLE_SINGLE_INSTANCE !== '1',
    isWindowTransparent: env.MORLAVEX_TRANSPARENT_WINDOW === '1',
    deepLinkScheme,
    outsideBackend: readOutsideBackend(env),
    /** The address of a development server. Without it the built page is shown. */
    pageUrl,
    page: readPageSettings(env, isPackaged, deepLinkScheme),
  };
}

/**
 * The address and tokens of a backend that a developer runs by hand. With it, the shell starts
 * none.
 */
function readOutsideBackend(env: NodeJS.ProcessEnv) {
  if (!env.MORLAVEX_BACKEND_URL) return undefined;
  return {
    address: withoutTrailingSlashes(env.MORLAVEX_BACKEND_URL),
    capabilityToken: env.MORLAVEX_BACKEND_CAPABILITY_TOKEN ?? '',
    windowToken: env.MORLAVEX_BACKEND_WINDOW_TOKEN ?? '',
  };
}

function readPageSettings(
  env: NodeJS.ProcessEnv,
  isPackaged: boolean,
  returnScheme: string,
): PageSettings {
  return {
    signIn: readSignInSettings(env),
    cloudBaseUrl: cloudBaseUrl(),
    websiteBaseUrl: env.APP_WEBSITE_BASE_URL ?? '',
    returnScheme,
    analytics: readAnalyticsSettings(),
    hasDevelopmentAccount:
      !isPackaged && Boolean(env.APP_DEVELOPMENT_EMAIL && env.APP_DEVELOPMENT_PASSWORD),
  };
}
