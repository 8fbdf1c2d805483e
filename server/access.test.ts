/*
 * Tests the access rules over real HTTP, since they depend on the port, the peer address and raw
 * headers. `call` builds a small Express app around createAccess, sends one request and returns
 * the answer; `knock` reduces that to whether the request got through. The tables cover three ways
 * to run the backend: by hand without a secret, under a shell with a window token, and for a
 * browser with a key. The remaining tests cover the sign-in visit, short tokens, preflight
 * questions and internal routes.
 */
import { hash } from 'node:crypto';
import { once } from 'node:events';
import { type IncomingMessage, type OutgoingHttpHeaders, request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import express from 'express';
import { afterEach, expect, test } from 'vitest';
import { type AccessRules, answerPreflight, createAccess } from './access.ts';

/**
 * Long enough to be accepted: further down, a capability token of 31 characters is refused
 * although both sides match.
 */
const windowToken = 'w'.repeat(32);
const capabilityToken = 'c'.repeat(32);
const capability = (token: string) => ({ 'X-Morlavex-Backend-Capability': token });

let server: Server | undefined;
afterEach(() => server?.close());

/**
 * Sends one request to a new backend. The rules start with both tokens set, and a test changes
 * them through the third parameter.
 */
async function call(
  path: string,
  headers: Record<string, string>,
  { method = 'GET', ...rules }: AccessRules & { method?: string } = {},
) {
  // `rules` is spread last, so an explicit `windowToken: undefined` switches the default token
  // off.
  const access = createAccess({
    windowToken,
    capabilityToken,
    pageUrl: 'http://localhost:5173/',
    ...rules,
  });
  // The order matters: preflight questions are answered before any check, and internal paths are
  // decided before the general check could answer them with 403.
  const app = express()
    .use(answerPreflight)
    .use('/api/internal', access.internalCallersOnly, (_request, response) => {
      response.send('internal');
    })
    .use(access.ownCallersOnly, (_request, response) => {
      response.send('own');
    });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  server = app.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const sent: OutgoingHttpHeaders = {};
  // Tables are written before the port exists, so they say PORT: 'localhost:PORT' becomes
  // 'localhost:49152' if that is the port chosen.
  for (const [name, value] of Object.entries(headers))
    sent[name] = value.replace('PORT', `${port}`);
  // Node's own request can send a false Host or Origin, which fetch doesn't reliably allow.
  // `agent: false` gives the request a connection of its own.
  const question = request({ port, path, method, headers: sent, agent: false }).end();
  const [response] = (await once(question, 'response')) as [IncomingMessage];
  return {
    status: response.statusCode,
    openTo: response.headers['access-control-allow-origin'],
    headers: response.headers,
    body: await text(response),
  };
}

const fromWindow = { 'X-Morlavex-Window': windowToken };

// Without a secret, Host, Origin and Sec-Fetch-Site decide. The file that guesses sends a token,
// but no token is expected, so its Origin "null" still refuses it.
test.each([
  { from: 'a program', headers: {}, passes: true },
  { from: 'the page of the backend', headers: { Origin: 'http://localhost:PORT' }, passes: true },
  { from: 'that page by number', headers: { Origin: 'http://127.0.0.1:PORT' }, passes: true },
  { from: 'the development page', headers: { Origin: 'http://localhost:5173' }, passes: true },
  { from: 'another local page', headers: { Origin: 'http://localhost:5174' }, passes: false },
  { from: 'a web page', headers: { Origin: 'https://example.com' }, passes: false },
  { from: 'a file', headers: { Origin: 'null' }, passes: false },
  { from: 'a file that guesses', headers: { Origin: 'null', ...fromWindow }, passes: false },
  { from: 'an image of a web page', headers: { 'Sec-Fetch-Site': 'cross-site' }, passes: false },
  { from: 'the address bar', headers: { 'Sec-Fetch-Site': 'none' }, passes: true },
  {
    from: 'a foreign name for this machine',
    headers: { Host: 'example.com:PORT', Origin: 'http://example.com:PORT' },
    passes: false,
  },
  { from: 'another port', headers: { Host: 'localhost:1' }, passes: false },
])('$from may call a backend started by hand: $passes', async ({ headers, passes }) => {
  expect(await knock('/api/x', headers, { windowToken: undefined })).toEqual(passes);
});

// With a window token, Origin no longer counts: "null" passes with the token, and the backend's
// own address fails without it. The Host check still comes first, so a foreign name fails even
// with the token. The event stream carries the token in its address.
test.each([
  { from: 'the shell', headers: fromWindow, passes: true },
  { from: 'the window', headers: { Origin: 'null', ...fromWindow }, passes: true },
  {
    from: 'the event stream of the window',
    path: `/api/x?windowToken=${windowToken}`,
    headers: { Origin: 'file://' },
    passes: true,
  },
  { from: 'a program of another user', headers: {}, passes: false },
  {
    from: 'a program that claims to be our page',
    headers: { Origin: 'http://localhost:PORT' },
    passes: false,
  },
  { from: 'a guess', headers: { 'X-Morlavex-Window': 'x'.repeat(32) }, passes: false },
  {
    from: 'a foreign name with the token',
    headers: { Host: 'example.com:PORT', ...fromWindow },
    passes: false,
  },
])('$from may call the backend of a shell: $passes', async ({ path, headers, passes }) => {
  expect(await knock(path ?? '/api/x', headers)).toEqual(passes);
});

const browserKey = 'k'.repeat(32);
/**
 * The window token has to be off, because it would decide the request before the browser key is
 * looked at.
 */
const withKey = { browserKey, windowToken: undefined };
const fromPage = { 'X-Morlavex-Window': browserKey };
/**
 * The cookie holds a hash of the key, so whoever reads the cookie can't send it as the key.
 */
const cookieValue = hash('sha256', `cookie of ${browserKey}`);
/**
 * Browsers share cookies between the ports of a host, so the name contains the port. The unrelated
 * first cookie checks that the right one is picked out.
 */
const ownCookie = { Cookie: `theme=dark; morlavex-PORT=${cookieValue}` };
// The key in the header opens the API, while the cookie alone opens pictures under /library/ but
// not /api/x. A cookie named for port 1 doesn't count, and even the right cookie doesn't help a
// page with a foreign Origin.
test.each([
  { from: 'the page with the key', headers: fromPage, passes: true },
  { from: 'a picture of that page', path: '/library/a.png', headers: ownCookie, passes: true },
  { from: 'a program of another user', headers: {}, passes: false },
  {
    from: 'a program that claims to be the page',
    headers: { Origin: 'http://localhost:PORT', 'Sec-Fetch-Site': 'same-origin' },
    passes: false,
  },
  { from: 'a guess', headers: { 'X-Morlavex-Window': 'x'.repeat(32) }, passes: false },
  { from: 'another local server, which has got the cookie', headers: ownCookie, passes: false },
  {
    from: 'that server with the cookie as its key',
    headers: { 'X-Morlavex-Window': cookieValue },
    passes: false,
  },
  {
    from: 'the cookie of another backend',
    path: '/library/a.png',
    headers: { Cookie: `morlavex-1=${cookieValue}` },
    passes: false,
  },
  {
    from: 'another local page in that browser',
    path: '/library/a.png',
    headers: { Origin: 'http://localhost:5174', ...ownCookie },
    passes: false,
  },
])('$from may call a backend that serves a browser: $passes', async ({ path, headers, passes }) => {
  expect(await knock(path ?? '/api/x', headers, withKey)).toEqual(passes);
});

test('the first visit makes a cookie of the key, and everybody else sees a page to sign in', async () => {
  // The key in the address is enough for this visit, with no header or cookie. The answer is not
  // to be stored.
  const admitted = await call(`/?key=${browserKey}`, {}, withKey);
  expect([admitted.status, admitted.headers['cache-control']]).toEqual([200, 'no-store']);
  const [cookie = ''] = admitted.headers['set-cookie'] ?? [];
  expect(cookie).toMatch(new RegExp(`^morlavex-\\d+=${cookieValue}; .*HttpOnly; SameSite=Strict$`));

  // A wrong key is treated like none. The navigate header matters, since other requests are
  // refused with JSON instead of the page.
  for (const path of ['/', `/?key=${'x'.repeat(32)}`]) {
    const refused = await call(path, { 'Sec-Fetch-Mode': 'navigate' }, withKey);
    expect([refused.status, refused.body]).toEqual([403, expect.stringContaining('printed at')]);
  }
});

test('a token too short to keep anybody out opens nothing', async () => {
  const headers = { 'X-Morlavex-Window': 'short' };
  // Both sides hold the same token, so only its length can be the reason for the refusal.
  expect(await knock('/api/x', headers, { windowToken: 'short' })).toBe(false);
});

/**
 * Also checks what holds for passed and refused requests alike: the answer is readable from any
 * origin, and the status is 200 or 403. A crash or a missing route therefore can't pass for a
 * refusal.
 */
async function knock(path: string, headers: Record<string, string | undefined>, rules = {}) {
  const { status, openTo } = await call(path, headers as Record<string, string>, rules);
  expect(openTo).toBe('*');
  expect([200, 403]).toContain(status);
  return status === 200;
}

// The window token is required here but not sent, so 204 shows that the question is answered
// before the access check. The requested header names come back as the allowed ones.
test('a browser may always ask first', async () => {
  const { status, headers } = await call(
    '/api/x',
    { Origin: 'null', 'Access-Control-Request-Headers': 'x-morlavex-window' },
    { method: 'OPTIONS' },
  );
  expect(status).toBe(204);
  expect(headers).toMatchObject({
    'access-control-allow-origin': '*',
    'access-control-allow-methods': 'GET,HEAD,PUT,PATCH,POST,DELETE',
    'access-control-allow-headers': 'x-morlavex-window',
  });
});

// Refusals look like a missing route. The window token doesn't open internal paths, and other
// capitals in the path don't lead around the check, as Express ignores case. In the last row no
// capability token is set, so an empty header must not count as equal to it.
test.each([
  { path: '/api/internal/x', headers: capability(capabilityToken), status: 200 },
  { path: '/api/internal/x', headers: {}, status: 404 },
  { path: '/api/internal/x', headers: capability('d'.repeat(32)), status: 404 },
  { path: '/api/internal/x', headers: { 'X-Morlavex-Window': windowToken }, status: 404 },
  { path: '/API/Internal/x', headers: {}, status: 404 },
  {
    path: '/api/internal/x',
    headers: capability('c'.repeat(31)),
    rules: { capabilityToken: 'c'.repeat(31) },
    status: 404,
  },
  {
    path: '/api/internal/x',
    headers: capability(''),
    rules: { capabilityToken: undefined },
    status: 404,
  },
])('$path with $headers answers $status', async ({ path, headers, rules, status }) => {
  const answer = await call(path, headers as Record<string, string>, rules);
  expect(answer.status).toBe(status);
  if (status === 404) expect(JSON.parse(answer.body)).toEqual({ error: 'Not found' });
});
