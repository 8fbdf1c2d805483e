/** Where events go. */
export interface AnalyticsSettings {
  /** Without one nothing is sent or loaded. */
  token: string;
  apiUrl: string;
  /** The service's web interface, which the recordings link to. */
  uiHost: string;
}

/** The service's own addresses. A variable named `POSTHOG_HOST` goes before the first. */
export const POSTHOG_HOST = 'https://us.i.posthog.com';
export const POSTHOG_UI_HOST = 'https://us.posthog.com';

let ofThisPage: AnalyticsSettings | undefined;

/** A page has no environment, so whoever loads this module there says where events go. */
export function configureAnalytics(settings: AnalyticsSettings) {
  ofThisPage = settings;
}

export const posthogHost = () => (ofThisPage ?? readAnalyticsSettings()).apiUrl;
export const posthogKey = () => (ofThisPage ?? readAnalyticsSettings()).token;

type Environment = Record<string, string | undefined>;

export function readAnalyticsSettings(env = environmentOfProcess()): AnalyticsSettings {
  const first = (...names: string[]) => names.map((name) => env[name]?.trim()).find(Boolean);
  return {
    token: first('POSTHOG_API_KEY', 'POSTHOG_PROJECT_TOKEN') ?? '',
    apiUrl: (first('POSTHOG_API_URL', 'POSTHOG_HOST') ?? POSTHOG_HOST).replace(/\/+$/, ''),
    uiHost: first('POSTHOG_UI_HOST') ?? POSTHOG_UI_HOST,
  };
}

const environmentOfProcess = () =>
  (globalThis as { process?: { env?: Environment } }).process?.env ?? {};
