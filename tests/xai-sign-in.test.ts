/*
 * Signs in to xAI against a sandbox that plays the provider, and checks what the application
 * stores, reports and sends. Tests go in through the HTTP backend or straight through the
 * service's functions; both share one process and one token file, so an account connected one way
 * shows up the other way. A sign-in starts with an authorization address, goes through the
 * provider's page and ends at the application's callback, which exchanges the code for tokens.
 * Later tests age the stored token by hand to force a refresh, then disturb that request with
 * faults, delays or redirects.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  disconnectXaiOAuth,
  getXaiOAuthCredential,
  resolveXaiCredential,
  setXaiAuthMode,
  startXaiOAuthLogin,
} from '../server/services/xai-oauth/index.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { startLocalService } from '../shared/testing/local-service.ts';
import { startBackend } from './kit/backend.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

/**
 * Method and path under which the sandbox counts, holds and fails requests. The first exchange and
 * later refreshes both go here, so a count covers the two together.
 */
const TOKEN = 'POST /xai/auth/token';

/**
 * One sandbox serves the whole file and its request log keeps growing, so tests compare counts
 * with one taken beforehand, not with zero.
 */
const sandbox = await shareProviderSandbox();
let configDir: string;

beforeEach(() => {
  configDir = temporaryFolder('xai');
  vi.stubEnv('MORLAVEX_CONFIG_DIR', configDir);
});
// Signing out ends a connected account or a sign-in still waiting, so neither leaks into the next
// test.
afterEach(() => {
  disconnectXaiOAuth();
});

/**
 * A function, because the folder changes before each test. Reading it after a sign-out throws
 * ENOENT, which tests below use as proof that nothing was stored.
 */
const tokenFile = () => join(configDir, 'xai-oauth.json');
const stored = () => JSON.parse(readFileSync(tokenFile(), 'utf8'));

/** What the user does on xAI's page; the browser then comes back to the application. */
async function answerInBrowser(authUrl: string, answer = 'allow') {
  const body = new URLSearchParams({ email: 'Fox@example.com', answer });
  expect(await (await fetch(authUrl)).text()).toContain('Sign in to xAI');
  // fetch follows the redirect back to the callback, so the response returned is the application's
  // own page, not the provider's.
  return fetch(authUrl, { method: 'POST', body });
}

async function signIn() {
  const { authUrl } = await startXaiOAuthLogin();
  const page = await answerInBrowser(authUrl);
  expect([page.status, await page.text()]).toEqual([200, expect.stringContaining('xAI connected')]);
}

/** A backend without any keys. */
async function setUp() {
  const { jobs, settings } = createGenerationBench();
  return startBackend(jobs, settings);
}

test('an account signs in, pays for a picture and signs out', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { call } = await setUp();
  const nobody = { connected: false, activeMode: 'api-key', loginStatus: 'idle' };
  expect((await call('xai/oauth/status')).body).toEqual(nobody);
  expect(await call('xai/oauth/select', { mode: 'oauth' })).toEqual({
    status: 400,
    body: { error: 'Connect SuperGrok first.' },
  });

  // Two starts at once must share one sign-in: both get the same address, so a double click leaves
  // no second one waiting.
  const [first, second] = await Promise.all([
    call('xai/oauth/start', {}),
    call('xai/oauth/start', {}),
  ]);
  expect(first).toEqual({ status: 200, body: { authUrl: expect.any(String), status: 'pending' } });
  expect(second).toEqual(first);
  expect((await call('xai/oauth/status')).body).toEqual({ ...nobody, loginStatus: 'pending' });
  await answerInBrowser(first.body.authUrl);

  const { body: status } = await call('xai/oauth/status');
  expect(status).toEqual({
    connected: true,
    activeMode: 'oauth',
    loginStatus: 'connected',
    email: 'fox@example.com',
    accountId: 'user-Fox@example.com',
    usage: expect.objectContaining({ weeklyUsedPercent: 12.5, plan: 'SuperGrok (sandbox)' }),
  });
  // The mask drops the file type bits: a regular file's 0o100600 becomes 0o600, readable and
  // writable by its owner alone.
  expect(statSync(tokenFile()).mode & 0o777).toBe(0o600);
  const draw = () =>
    call('generate-image', { imageModel: 'grok-imagine-image-2.0', prompt: 'A fox' });
  expect(await draw()).toMatchObject({ status: 200 });

  const xai = { providerId: 'x.ai', keys: { XAI_API_KEY: 'xai-key-12345' } };
  const modeAfter = async (path: string, body: object) => {
    expect(await call(path, body)).toMatchObject({ status: 200 });
    return (await call('xai/oauth/status')).body.activeMode;
  };
  // The order matters, as each step starts from the mode the last one left. Saving a key switches
  // to it unless `activate` is false, and deleting the key falls back to the account, which is
  // still connected.
  expect(await modeAfter('keys/save', { ...xai, activate: false })).toBe('oauth');
  expect(await modeAfter('keys/save', xai)).toBe('api-key');
  expect(await modeAfter('xai/oauth/select', { mode: 'oauth' })).toBe('oauth');
  expect(await modeAfter('xai/oauth/select', { mode: 'api-key' })).toBe('api-key');
  expect(await modeAfter('keys/delete', xai)).toBe('oauth');

  expect(await call('xai/oauth/disconnect', {})).toEqual({ status: 200, body: { success: true } });
  expect((await call('xai/oauth/status')).body).toEqual(nobody);
  expect((await draw()).body.error).toBe('Connect xAI with an API key or SuperGrok.');
  for (const [mode, error] of [
    ['api-key', 'Add and validate an xAI API key first.'],
    ['grok', 'Unknown xAI authentication mode.'],
  ]) {
    expect(await call('xai/oauth/select', { mode })).toEqual({ status: 400, body: { error } });
  }
});

test('only xAI can end a sign-in: whoever else calls is answered, and it waits on', async () => {
  const { call } = await setUp();
  const status = async () => (await call('xai/oauth/status')).body;
  const { authUrl } = await startXaiOAuthLogin();
  const callback = new URL(authUrl).searchParams.get('redirect_uri')!;
  for (const path of ['favicon.ico', '/']) {
    expect((await fetch(callback.replace('callback', path))).status).toBe(404);
  }
  // No query, an error without a state, and a wrong state: none of them may end the sign-in, so
  // the real answer further down still connects.
  for (const query of ['', '?error=denied', '?state=guessed&code=stolen']) {
    const page = await fetch(callback + query);
    expect([page.status, await page.text()]).toEqual([400, expect.stringContaining('try again')]);
  }
  expect(await status()).toMatchObject({ connected: false, loginStatus: 'pending' });
  await answerInBrowser(authUrl);
  expect(await status()).toMatchObject({ connected: true, loginStatus: 'connected' });
  // Once the sign-in is complete nothing listens on the callback any more, so the connection
  // itself fails instead of getting an error page.
  await expect(fetch(callback)).rejects.toThrow('fetch failed');

  await answerInBrowser((await startXaiOAuthLogin()).authUrl, 'deny');
  expect(await status()).toMatchObject({ error: 'The sign-in was refused' });
});

test('an account that signs out during the exchange stays signed out', async () => {
  const { authUrl } = await startXaiOAuthLogin();
  const before = (await sandbox.requests(TOKEN)).length;
  const letAnswer = await holdAnswers(sandbox, TOKEN);
  // Not awaited yet: the page cannot answer until the held token request is released, so waiting
  // here would never end.
  const answer = answerInBrowser(authUrl);
  // Signing out before the request has arrived would test a sign-in not yet in its exchange, so
  // this waits for one more request than before.
  await expect.poll(() => sandbox.requests(TOKEN)).toHaveLength(before + 1);
  disconnectXaiOAuth();
  await letAnswer();
  expect((await answer).status).toBe(400);
  expect(() => stored()).toThrow('ENOENT');
});

/**
 * Moves the expiry one millisecond into the past and keeps the other fields, so the next use of
 * the account must refresh. It needs a signed-in account, since it reads the file first.
 */
const letAccessExpire = () =>
  writeFileSync(tokenFile(), JSON.stringify({ ...stored(), expiresAt: Date.now() - 1 }));

test('an expired token is refreshed once for all, and the refresh token stays', async () => {
  await signIn();
  // A sign-in leaves the mode on the account. Switching to the key first shows that a refresh
  // keeps the user's choice.
  setXaiAuthMode('api-key');
  const { refreshToken, accessToken } = stored();
  letAccessExpire();
  const before = (await sandbox.requests(TOKEN)).length;
  const both = await Promise.all([getXaiOAuthCredential(), getXaiOAuthCredential()]);
  expect(both[0]?.token).toMatch(/^account-/);
  expect(both[0]?.token).not.toBe(accessToken);
  expect(both[1]).toEqual(both[0]);
  expect(await sandbox.requests(TOKEN)).toHaveLength(before + 1);
  expect(stored()).toMatchObject({ refreshToken, activeMode: 'api-key' });
  // A precision of -4 allows a difference of under 5,000 ms around 3,480,000 ms, enough for the
  // time the test itself takes.
  expect(stored().expiresAt - Date.now()).toBeCloseTo(58 * 60_000, -4);
});

test('a refresh that ends after the sign-out stores nothing', async () => {
  await signIn();
  letAccessExpire();
  const before = (await sandbox.requests(TOKEN)).length;
  const letAnswer = await holdAnswers(sandbox, TOKEN);
  const credential = getXaiOAuthCredential();
  await expect.poll(() => sandbox.requests(TOKEN)).toHaveLength(before + 1);
  disconnectXaiOAuth();
  await letAnswer();
  // The caller gets no credential, although the refresh itself was answered: the sign-out wins.
  expect(await credential).toBeUndefined();
  expect(() => stored()).toThrow('ENOENT');
});

test('while xAI stumbles or is out of reach, the account stays', async () => {
  const { call } = await setUp();
  await signIn();
  letAccessExpire();
  for (const fault of [{ status: 503 }, { drop: true }]) {
    await sandbox.addFault(TOKEN, fault);
    expect((await call('xai/oauth/status')).body).toMatchObject({ connected: true });
  }
});

test('a sign-in that has ended is told without the token, and the key can be chosen', async () => {
  const { call } = await setUp();
  await signIn();
  letAccessExpire();
  const { refreshToken } = stored();
  const message = `Revoked: ${refreshToken}`;
  // The fault is needed twice, for the status call and for the credential below. Its message
  // repeats the refresh token to show that it is redacted before it reaches an error.
  await sandbox.addFault(TOKEN, { status: 400, message, times: 2 });
  expect((await call('xai/oauth/status')).body).toMatchObject({
    connected: false,
    loginStatus: 'error',
    activeMode: 'oauth',
    error: expect.stringMatching(/has ended\. Sign in again/),
  });
  // Turns the rejection into a value, so that both the message and its cause can be checked.
  const refused = await resolveXaiCredential('key').catch((error) => error);
  expect(refused.message).toMatch(/has ended\. Sign in again/);
  expect(refused.cause.message).toBe('Revoked: [redacted]');
  // With `apiKeyOnly` the ended account is passed over, and the key comes back without its
  // surrounding spaces.
  expect(await resolveXaiCredential(' key ', { apiKeyOnly: true })).toEqual({
    mode: 'api-key',
    token: 'key',
  });
});

test.each([
  ['MORLAVEX_XAI_CLIENT_ID', '', /MORLAVEX_XAI_CLIENT_ID is missing/],
  ['MORLAVEX_XAI_ISSUER_URL', 'http://auth.example.com', /must begin with https/],
])('without a proper %s a sign-in fails at once', async (name, value, message) => {
  vi.stubEnv(name, value);
  await expect(startXaiOAuthLogin()).rejects.toThrow(message);
  // With the sandbox's value back, the same process can sign in: the failed start left nothing in
  // the way.
  vi.stubEnv(name, sandbox.settings[name]);
  await signIn();
});

test('credentials go to no address but xAI’s own', async () => {
  // The host begins with xAI's domain but belongs to another, so a check of the beginning alone
  // would let it through.
  const elsewhere = 'https://x.ai.example.com/token';
  await sandbox.addFault('GET /xai/auth/.well-known/openid-configuration', {
    answer: {
      authorization_endpoint: 'https://accounts.x.ai/authorize',
      token_endpoint: elsewhere,
    },
  });
  await expect(startXaiOAuthLogin()).rejects.toThrow(
    `xAI OAuth returned an unexpected endpoint: ${elsewhere}`,
  );
});

test('the refresh token follows no redirect', async () => {
  // The account must come from the sandbox first; the issuer is swapped afterwards, so that just
  // the refresh meets the redirect.
  await signIn();
  letAccessExpire();
  await using foreign = await startLocalService(() => ({ body: {} }));
  await using issuer = await startLocalService(({ path, headers }) => {
    const address = `http://${headers.host}/token`;
    return path === '/token'
      ? { status: 307, location: foreign.url, body: '' }
      : { body: { authorization_endpoint: address, token_endpoint: address } };
  });
  vi.stubEnv('MORLAVEX_XAI_ISSUER_URL', issuer.url);
  await expect(getXaiOAuthCredential()).rejects.toThrow('xAI could not be reached.');
  // Two requests reach the issuer, one for its endpoints and one for the token, and none reaches
  // the redirect's target.
  expect([issuer.requests.length, foreign.requests]).toEqual([2, []]);
});

test('a port that is taken is told with its way out', async () => {
  // This service holds its port until the test ends, so the callback cannot listen there.
  await using other = await startLocalService(() => ({ body: '' }));
  const { port } = new URL(other.url);
  vi.stubEnv('MORLAVEX_XAI_CALLBACK_PORT', port);
  await expect(startXaiOAuthLogin()).rejects.toThrow(`port ${port} of this computer`);
});
