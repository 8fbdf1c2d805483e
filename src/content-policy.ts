import type { PageSettings } from '../shared/page-bridge.ts';
import { pageSettings } from './backend/page-settings.ts';

const SIGN_IN_SERVICES = [
  'https://identitytoolkit.googleapis.com',
  'https://securetoken.googleapis.com',
];
/** Where accounts of the browser sign-in keep their portraits. */
const PORTRAITS = 'https://*.googleusercontent.com';

/**
 * What the page may load, run and call. A project may come from anybody: whatever gets past every
 * other check still reaches no address of theirs.
 */
function contentPolicyFor(
  { signIn, cloudBaseUrl, analytics }: PageSettings,
  { protocol }: Pick<Location, 'protocol'>,
) {
  // The origin of a page from a file is every file, and every file server that Windows knows.
  const own = [protocol === 'file:' ? 'app:' : "'self' app:", 'data:', 'blob:'];
  const sources = {
    'default-src': ["'none'"],
    'script-src': ["'self'"],
    // Some parts of the interface bring their styles along as elements.
    'style-src': ["'self'", "'unsafe-inline'"],
    'font-src': ["'self'"],
    'img-src': [...own, PORTRAITS],
    'media-src': own,
    'worker-src': ["'self'", 'blob:'],
    'manifest-src': ["'self'"],
    'connect-src': [
      ...own,
      // The backend gets another port at each start.
      'http://127.0.0.1:*',
      'http://localhost:*',
      // In a browser the page itself asks the gateway, which the account service names, and fetches
      // what that has made from wherever it lies.
      ...(window.morlavex ? [] : ['https:']),
      ...(signIn.serviceUrl ? [originOf(signIn.serviceUrl)] : SIGN_IN_SERVICES),
      ...(cloudBaseUrl ? [originOf(cloudBaseUrl)] : []),
      ...(analytics.token ? analyticsOrigins(analytics.apiUrl) : []),
    ],
    'base-uri': ["'none'"],
    'form-action': ["'none'"],
  };
  return Object.entries(sources)
    .map(([kind, allowed]) => [kind, ...new Set(allowed)].join(' '))
    .join('; ');
}

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : '');

/** The service keeps a project's settings on a host beside the one that takes events. */
function analyticsOrigins(apiUrl: string) {
  const origin = originOf(apiUrl);
  return [origin, origin.replace(/^(https:\/\/\w+)(\.i\.posthog\.com)$/, '$1-assets$2')];
}

/** From here on; what the start page itself does has happened by now. */
export function applyContentPolicy() {
  const policy = document.createElement('meta');
  policy.httpEquiv = 'Content-Security-Policy';
  policy.content = contentPolicyFor(pageSettings, location);
  document.head.append(policy);
}
