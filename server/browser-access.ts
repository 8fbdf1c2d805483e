import { hash, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { Request, Response } from 'express';
import { STORED_BROWSER_KEY, WINDOW_TOKEN_HEADER } from '../shared/window-token.ts';
import { isSameToken } from './same-token.ts';
import { changeSecretJson } from './utils/secret-json.ts';

const YEAR_MS = 365 * 24 * 60 * 60_000;

/**
 * Reads or creates the key with which browsers can use a backend that was started by hand. The key is
 * stored, so that open pages still work after a restart.
 */
export function readBrowserKey(configDir: string) {
  let key = '';
  changeSecretJson(join(configDir, 'browser-access.json'), (content) => {
    if (typeof content.key === 'string') key = content.key;
    if (key) return undefined;
    key = randomBytes(32).toString('hex');
    return { ...content, key };
  });
  return key;
}

/**
 * The cookie's name. It contains the port, because browsers share cookies between the ports of a host.
 */
const cookieNameFor = ({ socket }: Request) => `morlavex-${socket.localPort}`;

/** The cookie must not reveal the key, because every local server that the person opens receives it. */
const cookieFor = (key: string) => hash('sha256', `cookie of ${key}`);

/**
 * Whether the request comes from the browser that has the key. The cookie is enough for what the
 * browser loads by itself, which is the page and its media. All other requests contain the key.
 */
export function hasBrowserKey(request: Request, key: string) {
  if (isSameToken(request.get(WINDOW_TOKEN_HEADER), key)) return true;
  if (/^\/api(?:\/|$)/i.test(request.path) || !['GET', 'HEAD'].includes(request.method))
    return false;
  const start = `${cookieNameFor(request)}=`;
  const cookies = request.get('cookie')?.split('; ') ?? [];
  return cookies.some(
    (cookie) => cookie.startsWith(start) && isSameToken(cookie.slice(start.length), cookieFor(key)),
  );
}

/**
 * Lets a browser in whose address has the key: it gets the cookie, and a page that stores the key. Returns false
 * if the address has no valid key.
 */
export function admitBrowser(request: Request, response: Response, key: string) {
  if (request.method !== 'GET' || !isSameToken(request.query.key, key)) return false;
  response.cookie(cookieNameFor(request), cookieFor(key), {
    httpOnly: true,
    sameSite: 'strict',
    maxAge: YEAR_MS,
  });
  response.set({ 'Cache-Control': 'no-store', 'Referrer-Policy': 'no-referrer' });
  response.send(KEY_PAGE);
  return true;
}

/**
 * Stores the key from its address, and opens the application without it. The application itself takes no key from
 * an address, since any other page can lead there.
 */
const KEY_PAGE = `<!doctype html>
<meta name="color-scheme" content="dark" />
<title>Morlavex</title>
<script>
  const address = new URL(location);
  try {
    localStorage.setItem('${STORED_BROWSER_KEY}', address.searchParams.get('key'));
  } finally {
    address.searchParams.delete('key');
    location.replace(address);
  }
</script>
`;

/** The answer to all requests from a browser without the key. */
export const SIGN_IN_PAGE = `<!doctype html>
<html lang="en">
  <meta charset="UTF-8" />
  <meta name="viewport" content="width=device-width" />
  <title>Morlavex</title>
  <style>
    :root { color-scheme: dark; }
    body { max-width: 26rem; margin: 20vh auto; padding: 0 1rem; font: 1rem/1.5 system-ui; color: #eee; background: #0b0b0c; }
    input, button { font: inherit; padding: 0.4rem 0.6rem; }
  </style>
  <h1>Morlavex</h1>
  <p>This page is for the person who has started Morlavex. Open the address that was printed at the start, or enter the key at its end.</p>
  <form>
    <input name="key" type="password" aria-label="Key" autocomplete="off" required autofocus />
    <button>Open</button>
  </form>
</html>
`;
