/** The addresses and the token of the analytics service. */
export interface AnalyticsSettings {
  /** The project's token. Without it nothing is sent. */
  token: string;
  apiUrl: string;
  /** The address of the service's web interface, which recordings link to. */
  uiHost: string;
}

/** The default addresses of the service. The variable `POSTHOG_HOST` replaces the first. */
export const POSTHOG_HOST = 'https://us.i.posthog.com';
export const POSTHOG_UI_HOST = 'https://us.posthog.com';

let ofThisPage: AnalyticsSettings | undefined;

/** Sets the analytics settings in a page, which has no environment variables to read them from. */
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
