import { readPageSettings } from '../server/utils/page-settings.ts';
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
    page: readPageSettings({
      returnScheme: deepLinkScheme,
      hasDevelopmentAccount:
        !isPackaged && Boolean(env.APP_DEVELOPMENT_EMAIL && env.APP_DEVELOPMENT_PASSWORD),
    }),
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
