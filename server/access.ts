import type { Request, RequestHandler } from 'express';
import { WINDOW_TOKEN_HEADER } from '../shared/window-token.ts';
import { admitBrowser, hasBrowserKey, SIGN_IN_PAGE } from './browser-access.ts';
import { isSameToken } from './same-token.ts';

export interface AccessRules {
  /** The secret token with which the shell may call the internal routes. */
  capabilityToken?: string;
  /**
   * The secret token that shows that a request comes from the application's own page. With it,
   * requests without the token are refused: other users of this computer can reach the port too,
   * and can send any `Origin` header.
   */
  windowToken?: string;
  /**
   * The secret key of the person who has started the backend by hand and uses it in a browser. With
   * it, requests need the cookie that the browser got for the key.
   */
  browserKey?: string;
  /** The address of the page that a developer opens in a browser, for a backend started by hand. */
  pageUrl?: string;
}

const LOOPBACK_PEERS = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];
const LOOPBACK_NAMES = ['localhost', '127.0.0.1', '[::1]'];

/**
 * Checks who may call the backend, since every page in the user's browser can reach a loopback
 * port.
 */
export function createAccess({ capabilityToken, windowToken, browserKey, pageUrl }: AccessRules) {
  const pageOrigin = pageUrl ? new URL(pageUrl).origin : undefined;

  const validBackendCapability = (request: Request) =>
    LOOPBACK_PEERS.includes(request.socket.remoteAddress ?? '') &&
    isSameToken(request.get('x-morlavex-backend-capability'), capabilityToken);

  function mayCall(request: Request) {
    const { host = '', origin, 'sec-fetch-site': site } = request.headers;
    const ownHosts = hostsOf(request.socket.localPort);
    // Checks the host name, since a web page's own domain may resolve to this computer.
    if (!ownHosts.includes(host.toLowerCase())) return false;
    if (windowToken) {
      return isSameToken(
        request.get(WINDOW_TOKEN_HEADER) ?? request.query.windowToken,
        windowToken,
      );
    }
    if (browserKey && !hasBrowserKey(request, browserKey)) return false;
    if (origin === undefined) return site !== 'cross-site';
    return origin === pageOrigin || ownHosts.some((own) => origin === `http://${own}`);
  }

  const internalCallersOnly: RequestHandler = (request, response, next) => {
    if (validBackendCapability(request)) next();
    else response.status(404).json({ error: 'Not found' });
  };

  const ownCallersOnly: RequestHandler = (request, response, next) => {
    // Also set for refused requests: without the header our own page would see a lost connection
    // instead of the refusal.
    response.set('Access-Control-Allow-Origin', '*');
    if (browserKey && admitBrowser(request, response, browserKey)) return;
    if (mayCall(request)) return next();
    response.status(403);
    if (!browserKey) response.json({ error: 'Only the application may call its backend' });
    else if (request.get('sec-fetch-mode') === 'navigate') response.send(SIGN_IN_PAGE);
    else response.json({ error: 'Open Morlavex with the address that was printed at its start.' });
  };

  return { validBackendCapability, internalCallersOnly, ownCallersOnly };
}

/**
 * Answers the browser's preflight question. It comes before the access checks, since browsers never
 * send a token with it.
 */
export const answerPreflight: RequestHandler = (request, response, next) => {
  if (request.method !== 'OPTIONS') return next();
  response.set({
    'Access-Control-Allow-Origin': '*',
    'Access-Control-Allow-Methods': 'GET,HEAD,PUT,PATCH,POST,DELETE',
    Vary: 'Access-Control-Request-Headers',
  });
  const headers = request.get('access-control-request-headers');
  if (headers) response.set('Access-Control-Allow-Headers', headers);
  response.status(204).end();
};

/** The `Host` headers that belong to the backend. Browsers leave the port out when it is 80. */
const hostsOf = (port = 0) =>
  LOOPBACK_NAMES.map((name) => (port === 80 ? name : `${name}:${port}`));
