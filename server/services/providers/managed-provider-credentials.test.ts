/*
 * Exercises the object from `createManagedProviderCredentials` from outside: sign-ins are
 * installed or cleared, keys, agreement checks and repairs are requested, and the result or error
 * is compared. Every test builds its own object, because the keys, the sign-in and the running
 * repairs live in it. Where requests matter, a local HTTP service plays the account service; its
 * scripted answers are used up in order, and its recorded requests show how often and with which
 * headers it was asked. An `undefined` answer stands for a connection that ends without a
 * response.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ManagedScope } from '../../../shared/account-session.ts';
import { type ServiceAnswer, startLocalService } from '../../../shared/testing/local-service.ts';
import { tokenOf } from '../../testing/assistant.ts';
import type { KeyedAccountSession } from './managed-account/account-keys.ts';
import { createManagedProviderCredentials } from './managed-provider-credentials.ts';

type Provider = KeyedAccountSession['managedProvider'];

const VEO = 'morlavex/vertex/veo-3.1-fast';
const IMAGE = 'morlavex/vertex/nano-banana-2';

/**
 * The overrides are spread last, so a test can replace a single field, even with an empty value,
 * and keep a session that is otherwise ready. The two slashes at the end of `baseUrl` are there to
 * be trimmed. There is no media key by default, which the test of the borrowed chat key depends
 * on.
 */
const session = (provider: Provider = {}): KeyedAccountSession => ({
  user: { id: 'account-1' },
  managedProvider: {
    status: 'ready',
    baseUrl: 'http://gateway/v1//',
    credentials: { chat: { apiKey: 'chat-key' }, reve: { apiKey: 'reve-key' } },
    ...provider,
  },
});

/**
 * The default address is for tests that don't expect an answer from the account service. Tests
 * that do must pass the URL of their local service.
 */
const context = (backendBaseUrl = 'http://127.0.0.1:9') => ({
  idToken: 'token',
  timezone: 'Europe/Rome',
  backendBaseUrl,
});

// Replaces whatever the machine has set for these two variables, so that the outcome doesn't
// depend on where the tests run.
beforeEach(() => {
  vi.stubEnv('APP_BACKEND_BASE_URL', '');
  vi.stubEnv('APP_CLOUD_BASE_URL', '');
});

test('hands out the key of each scope with the gateway it belongs to', () => {
  const managed = createManagedProviderCredentials();
  // Nothing is installed yet, so no reported error exists and the fallback message and the
  // fallback wait of 5000 ms apply.
  expect(() => managed.getManagedProviderCredential()).toThrow(
    expect.objectContaining({
      message: 'Managed model credentials are not ready',
      code: 'MANAGED_PROVIDER_UNAVAILABLE',
      retryAfterMs: 5000,
    }),
  );
  managed.installManagedProviderBootstrap(session(), context());
  // `userId` isn't in the provider data here, so it comes from `user.id`. The absent model list
  // becomes an empty array.
  expect(managed.getManagedProviderCredential('reve')).toEqual({
    apiKey: 'reve-key',
    baseUrl: 'http://gateway/v1',
    userId: 'account-1',
    managedModels: [],
  });
});

// The second case still says `ready` and carries credentials, but an empty `baseUrl` is enough to
// make the state keyless. Its `retryAfterMs` of 0 counts as not given, so the default 5000 takes
// its place.
test.each<{ name: string; provider: Provider; error: string; retryAfterMs: number }>([
  {
    name: 'still provisioning',
    provider: { status: 'provisioning', error: 'Preparing', retryAfterMs: 900 },
    error: 'Preparing',
    retryAfterMs: 900,
  },
  {
    name: 'ready without a gateway',
    provider: { baseUrl: '', retryAfterMs: 0 },
    error: 'Managed model service is unavailable',
    retryAfterMs: 5000,
  },
])('a bootstrap that is $name removes the earlier keys', ({ provider, error, retryAfterMs }) => {
  const managed = createManagedProviderCredentials();
  managed.installManagedProviderBootstrap(session(), context());
  // An install replaces the whole state. Nothing of the first session may survive, or a key would
  // be handed out that the account no longer has.
  managed.installManagedProviderBootstrap(session(provider), context());
  expect(() => managed.getManagedProviderCredential()).toThrow(
    expect.objectContaining({ message: error, retryAfterMs }),
  );
});

test('lends the chat key to the managed media models alone', () => {
  const managed = createManagedProviderCredentials();
  const managedModels = [VEO, 'morlavex/openai/gpt-5.6-luna', IMAGE];
  managed.installManagedProviderBootstrap(session({ managedModels }), context());
  // The session has no media key, so the chat key is returned with `models` cut down to the
  // managed media models. Of the three ids the chat model in the middle drops out, and the order
  // of the others stays.
  expect(managed.getManagedProviderCredential('media')).toMatchObject({
    apiKey: 'chat-key',
    models: [VEO, IMAGE],
  });
  // No media model is left after filtering, so the chat key isn't lent at all. The state itself is
  // ready and holds no error text, hence the general "not ready" message.
  managed.installManagedProviderBootstrap(session({ managedModels: ['other'] }), context());
  expect(() => managed.getManagedProviderCredential('media')).toThrow('not ready');
});

// Only the boolean `true` counts as agreement, so the text 'true' gives 403. A 500 is final and
// isn't asked again, and its unreadable body counts as an empty object, which leads to the default
// message. Without any answer both attempts fail, so that case takes at least the one-second pause
// between them.
test.each<{ answer?: ServiceAnswer; outcome: object }>([
  { answer: { body: { accepted: true, policyVersion: '3' } }, outcome: { policyVersion: '3' } },
  {
    answer: { body: { accepted: 'true' } },
    outcome: { code: 'AGENT_DATA_CONSENT_REQUIRED', statusCode: 403 },
  },
  {
    answer: { status: 401, body: { error: 'Expired' } },
    outcome: { code: 'AGENT_CONSENT_CHECK_FAILED', statusCode: 401, message: 'Expired' },
  },
  {
    answer: { status: 500, body: 'no JSON' },
    outcome: {
      code: 'AGENT_CONSENT_CHECK_FAILED',
      statusCode: 500,
      message: 'Could not verify the Agent data agreement.',
    },
  },
  {
    outcome: {
      code: 'AGENT_CONSENT_CHECK_FAILED',
      statusCode: 503,
      message: 'Could not verify the Agent data agreement. Try again.',
    },
  },
])('the agreement answered with $answer gives $outcome', async ({ answer, outcome }) => {
  await using service = await startLocalService(() => answer);
  const managed = createManagedProviderCredentials();
  managed.installManagedProviderBootstrap(session(), context(service.url));
  // Called without arguments, the check takes token, time zone and address from the installed
  // sign-in, which the header comparison below confirms.
  const result = await managed.requireAgentDataConsent().catch((error) => error);
  expect(result).toMatchObject(outcome);
  expect(service.requests[0]?.headers).toMatchObject({
    authorization: 'Bearer token',
    'x-morlavex-timezone': 'Europe/Rome',
  });
});

test.each<{ trouble?: ServiceAnswer }>([
  {},
  { trouble: { status: 503, body: 'Back in a moment' } },
])('an agreement check outlives a moment of $trouble', async ({ trouble }) => {
  // The first answer is the trouble and the second the agreement. A third request would find the
  // list empty.
  const answers = [trouble, { body: { accepted: true } }];
  await using service = await startLocalService(() => answers.shift());
  const managed = createManagedProviderCredentials();
  const check = managed.requireAgentDataConsent(context(service.url));
  expect(await check).toEqual({ accepted: true });
});

test('after the computer wakes, a request waits for the new token', async () => {
  await using service = await startLocalService(() => ({ body: { accepted: true } }));
  const managed = createManagedProviderCredentials();
  const signIn = (exp: number) => ({ ...context(service.url), idToken: tokenOf('mira', exp) });
  const now = Date.now() / 1000;
  // The token must still be valid when it is installed. Only then does a later expiry make
  // requests wait; a token that is expired on arrival points to a wrong clock, and waiting would
  // be useless.
  const before = signIn(now + 60);
  managed.installManagedProviderBootstrap(session(), before);
  // Only `Date.now` jumps ahead by an hour, past the token's 60 seconds. Timers keep running in
  // real time, so the pause below still works.
  vi.spyOn(Date, 'now').mockReturnValue((now + 3600) * 1000);
  const order = managed.awaitManagedSignIn();
  // The caller passes the old token explicitly. Since it has expired and belongs to the same
  // account, it must give way to the renewed one.
  const check = managed.requireAgentDataConsent({ idToken: before.idToken });
  // Leaves time for a request with the expired token to arrive, if one were sent.
  await new Promise((done) => setTimeout(done, 50));
  expect(service.requests).toEqual([]);
  const renewed = signIn(now + 7200);
  // The install ends both waits at once. The new token is valid until `now + 7200`, which is later
  // than the mocked time of `now + 3600`.
  managed.installManagedProviderBootstrap(session(), renewed);
  expect(await order).toEqual(renewed);
  await check;
  expect(service.requests[0]?.headers.authorization).toBe(`Bearer ${renewed.idToken}`);
  vi.restoreAllMocks();
});

test('an agreement check that its caller gives up throws the abort', async () => {
  const giveUp = new AbortController();
  await using service = await startLocalService(() => {
    giveUp.abort(new Error('stopped'));
    return undefined;
  });
  const managed = createManagedProviderCredentials();
  const check = () =>
    managed.requireAgentDataConsent({ ...context(service.url), signal: giveUp.signal });
  await expect(check()).rejects.toThrow('stopped');
  // The signal is already aborted, so this call stops before it sends anything. The first call
  // doesn't repeat its request either, hence a single request in total.
  await expect(check()).rejects.toThrow('stopped');
  expect(service.requests).toHaveLength(1);
});

/** Issues a new key for the requested scope, as the account service does. */
function keyIssuer(answered = (_scope: string): unknown => undefined) {
  // Shared by all requests to one issuer, so each answer holds the latest keys of both scopes, not
  // just the requested one.
  const credentials: Record<string, { apiKey: string }> = {
    chat: { apiKey: 'chat-0' },
    media: { apiKey: 'media-0' },
  };
  let issued = 0;
  return async ({ headers }: { headers: Record<string, unknown> }) => {
    const scope = headers['x-morlavex-repair-managed-key'] as ManagedScope;
    credentials[scope] = { apiKey: `${scope}-${++issued}` };
    // The copy is made before the wait below, so an answer that is held back keeps the keys as
    // they were when it was issued.
    const body = structuredClone(session({ credentials }));
    // Lets a test act after the new key exists but before the caller receives it.
    await answered(scope);
    return { body };
  };
}

test('repairs each scope once, however many callers ask', async () => {
  await using service = await startLocalService(keyIssuer());
  const managed = createManagedProviderCredentials();
  managed.installManagedProviderBootstrap(session(), context(service.url));
  const repaired = await Promise.all(
    (['chat', 'media', 'chat', 'media'] as const).map((scope) =>
      managed.repairManagedProviderCredentials({ scope }),
    ),
  );
  // The counter runs across scopes: chat gets 1, and media, which waits for the chat repair to
  // finish, gets 2. The repeated scopes share the promise of the first call.
  expect(repaired.map(({ apiKey }) => apiKey)).toEqual(['chat-1', 'media-2', 'chat-1', 'media-2']);
  expect(managed.getManagedProviderCredential('chat').apiKey).toBe('chat-1');
  expect(service.requests).toHaveLength(2);
  // A finished repair is forgotten, so this call sends a third request instead of returning the
  // old result.
  expect((await managed.repairManagedProviderCredentials()).apiKey).toBe('chat-3');
});

test('a repair that is overtaken changes nothing', async () => {
  let meanwhile = () => {};
  await using service = await startLocalService(keyIssuer(() => meanwhile()));
  const managed = createManagedProviderCredentials();
  managed.installManagedProviderBootstrap(session(), context(service.url));

  meanwhile = () => managed.installManagedProviderBootstrap(session(), context(service.url));
  // The service did issue `chat-1`, but a sign-in arrived before its answer. The answer is dropped
  // and the caller gets the key of the newer sign-in.
  expect((await managed.repairManagedProviderCredentials()).apiKey).toBe('chat-key');

  meanwhile = managed.clearManagedProviderCredentials;
  await expect(managed.repairManagedProviderCredentials()).rejects.toThrow('not ready');
  expect(() => managed.getManagedProviderCredential()).toThrow('not ready');
});

// Only an attempt without an answer from the service itself is repeated. The HTML refusals count
// as such, so that case needs two answers, while a JSON 401 or 503 is final after one.
test.each<{ name: string; answers: (ServiceAnswer | undefined)[]; outcome: object }>([
  {
    name: 'is cut off once',
    answers: [undefined, { body: session({ credentials: { chat: { apiKey: 'new' } } }) }],
    outcome: { apiKey: 'new' },
  },
  {
    name: 'is cut off twice',
    answers: [undefined, undefined],
    outcome: {
      code: 'MANAGED_PROVIDER_UNAVAILABLE',
      retryAfterMs: 1000,
      message: 'Managed model service is temporarily unreachable. Please try again.',
    },
  },
  {
    name: 'is refused',
    answers: [{ status: 401, body: {} }],
    outcome: {
      code: 'REAUTHENTICATION_REQUIRED',
      statusCode: 401,
      message: 'Managed credential repair failed (401)',
    },
  },
  {
    name: 'a proxy refuses',
    answers: [
      { status: 401, body: '<html>' },
      { status: 403, body: '<html>' },
    ],
    outcome: { code: 'MANAGED_PROVIDER_UNAVAILABLE' },
  },
  {
    name: 'meets a busy service',
    answers: [{ status: 503, body: { error: 'Busy' } }],
    outcome: { code: 'MANAGED_PROVIDER_UNAVAILABLE', statusCode: 503, message: 'Busy' },
  },
])('a repair that $name', async ({ answers, outcome }) => {
  const left = [...answers];
  await using service = await startLocalService(() => left.shift());
  const managed = createManagedProviderCredentials();
  const result = await managed
    .repairManagedProviderCredentials(context(service.url))
    .catch((error) => error);
  expect(result).toMatchObject(outcome);
  expect(service.requests).toHaveLength(answers.length);
  // Both attempts of a repair must carry the same recovery ID, so it is created once, before the
  // first attempt.
  const recoveryIds = service.requests.map(({ headers }) => headers['x-morlavex-recovery-id']);
  expect(new Set(recoveryIds).size).toBe(1);
});

test('a repair does not wait for ever', async () => {
  await using service = await startLocalService(() => new Promise(() => {}));
  const managed = createManagedProviderCredentials({ repairTimeoutMs: 50 });
  await expect(
    managed.repairManagedProviderCredentials(context(service.url)),
  ).rejects.toMatchObject({ code: 'MANAGED_PROVIDER_UNAVAILABLE' });
});

test('asks for a new sign-in when it has no token', async () => {
  const managed = createManagedProviderCredentials();
  // Makes it known that nobody is signed in. Otherwise the repair below would first wait for the
  // account's state.
  managed.clearManagedProviderCredentials();
  const expected = { code: 'REAUTHENTICATION_REQUIRED' };
  expect(managed.getManagedProviderPollingContext).toThrow(expect.objectContaining(expected));
  await expect(managed.requireAgentDataConsent()).rejects.toMatchObject(expected);
  await expect(managed.repairManagedProviderCredentials()).rejects.toMatchObject(expected);
  // A sign-in without keys is still a sign-in, so polling works while the keys are being prepared.
  managed.installManagedProviderBootstrap(session({ status: 'provisioning' }), context());
  expect(managed.getManagedProviderPollingContext()).toEqual(context());
});

test('a key that is missing right after the start comes with the first sign-in', async () => {
  const managed = createManagedProviderCredentials();
  const repair = managed.repairManagedProviderCredentials({ scope: 'reve' });
  const account = managed.awaitManagedAccount();
  // Ends both waits. The repair then returns the key that came with this sign-in and needs no
  // request, which the default address wouldn't answer.
  managed.installManagedProviderBootstrap(session(), context());
  expect(await repair).toMatchObject({ apiKey: 'reve-key' });
  expect(await account).toBe(true);
});

test('an account that can’t be reached is not taken for one that has to sign in again', async () => {
  // Neither an install nor a clear follows, so the account's state stays unknown until the 50 ms
  // are over.
  const managed = createManagedProviderCredentials({ repairTimeoutMs: 50 });
  await expect(managed.repairManagedProviderCredentials()).rejects.toMatchObject({
    code: 'ACCOUNT_UNREACHABLE',
    message: expect.stringContaining('nothing was ordered'),
  });
});
