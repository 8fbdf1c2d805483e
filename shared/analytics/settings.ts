/** Where events go. Without a token nothing is sent or loaded. */
export interface AnalyticsSettings {
  token: string;
  apiUrl: string;
  /** The service's web interface, which the recordings link to. */
  uiHost: string;
}

/** The service's own addresses. A variable named `POSTHOG_HOST` goes before the first. */
export const POSTHOG_HOST = 'https://us.i.posthog.com';
export const POSTHOG_UI_HOST = 'https://us.posthog.com';

let pageSettings: AnalyticsSettings | undefined;

/** A page has no environment, so whoever loads this module there says where events go. */
export function configureAnalytics(settings: AnalyticsSettings | undefined) {
  pageSettings = settings;
}

export const posthogHost = () =>
  (fromEnvironment('POSTHOG_API_URL', 'POSTHOG_HOST') || pageSettings?.apiUrl || POSTHOG_HOST)
    .trim()
    .replace(/\/+$/, '');

export const posthogKey = () =>
  fromEnvironment('POSTHOG_API_KEY', 'POSTHOG_PROJECT_TOKEN') || pageSettings?.token.trim() || '';

/** What the shell hands to its page. */
export function readAnalyticsSettings(): AnalyticsSettings | undefined {
  const token = posthogKey();
  if (!token) return undefined;
  const uiHost = fromEnvironment('POSTHOG_UI_HOST') || POSTHOG_UI_HOST;
  return { token, apiUrl: posthogHost(), uiHost };
}

function fromEnvironment(...names: string[]) {
  const { process } = globalThis as { process?: { env?: Record<string, string | undefined> } };
  return names.map((name) => process?.env?.[name]?.trim()).find(Boolean);
}
