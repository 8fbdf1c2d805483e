import { readAnalyticsSettings } from '../../shared/analytics/settings.ts';
import type { PageSettings } from '../../shared/page-bridge.ts';
import { readSignInSettings } from '../../shared/sign-in-settings.ts';
import { cloudBaseUrl } from './cloud-base-url.ts';

/** The settings of the page, from the environment and from whoever shows it. */
export const readPageSettings = (
  given: Pick<PageSettings, 'returnScheme' | 'hasDevelopmentAccount'>,
): PageSettings => ({
  signIn: readSignInSettings(process.env),
  cloudBaseUrl: cloudBaseUrl(),
  websiteBaseUrl: process.env.APP_WEBSITE_BASE_URL ?? '',
  analytics: readAnalyticsSettings(),
  ...given,
});
