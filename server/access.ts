import { timingSafeEqual } from 'node:crypto';
import type { Request, RequestHandler } from 'express';
import { WINDOW_TOKEN_HEADER } from '../shared/window-token.ts';

export interface AccessRules {
  /** Opens the internal routes to the shell. */
  capabilityToken?: string;
  /**
   * Proves that a request comes from the application itself. The shell gives one to its backend, which
   * then listens to nobody else: the machine's other users reach the port too, and can write any origin.
   */
  windowToken?: string;
  /** Address of the page that a developer opens in a browser, for a backend started by hand. */
  pageUrl?: string;
}

const LOOPBACK_PEERS = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];
const LOOPBACK_NAMES = ['localhost', '127.0.0.1', '[::1]'];
const SHORTEST_TOKEN = 32;

/** Who may call the backend: any page in the user's browser can reach a loopback port. */
export function createAccess({ capabilityToken, windowToken, pageUrl }: AccessRules) {
  const pageOrigin = pageUrl ? new URL(pageUrl).origin : undefined;

  const validBackendCapability = (request: Request) =>
    LOOPBACK_PEERS.includes(request.socket.remoteAddress ?? '') &&
    isToken(request.get('x-morlavex-backend-capability'), capabilityToken);

  function mayCall(request: Request) {
    const { host = '', origin, 'sec-fetch-site': site } = request.headers;
    const ownHosts = hostsOf(request.socket.localPort);
    // A foreign name that resolves to this machine would make a web page look like our own.
    if (!ownHosts.includes(host.toLowerCase())) return false;
    if (windowToken) {
      return isToken(request.get(WINDOW_TOKEN_HEADER) ?? request.query.windowToken, windowToken);
    }
    if (origin === undefined) return site !== 'cross-site';
    return origin === pageOrigin || ownHosts.some((own) => origin === `http://${own}`);
  }

  const internalCallersOnly: RequestHandler = (request, response, next) => {
    if (validBackendCapability(request)) next();
    else response.status(404).json({ error: 'Not found' });
  };

  const ownCallersOnly: RequestHandler = (request, response, next) => {
    // On a refusal too: our own page couldn't tell one from a lost connection.
    response.set('Access-Control-Allow-Origin', '*');
    if (mayCall(request)) next();
    else response.status(403).json({ error: 'Only the application may call its backend' });
  };

  return { validBackendCapability, internalCallersOnly, ownCallersOnly };
}

/** Comes before every other rule, since browsers never send a token with this question. */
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

/** As browsers write them: without the port when it is the default one. */
const hostsOf = (port = 0) =>
  LOOPBACK_NAMES.map((name) => (port === 80 ? name : `${name}:${port}`));

function isToken(given: unknown, token = '') {
  if (typeof given !== 'string' || token.length < SHORTEST_TOKEN) return false;
  const [left, right] = [Buffer.from(given), Buffer.from(token)];
  return left.length === right.length && timingSafeEqual(left, right);
}
