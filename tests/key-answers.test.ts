/*
 * Checks what a user is told after typing a provider key, and whether that key is saved, when the
 * service refuses or answers oddly. checkKey leads the key from the window's store through the
 * message registry and the key handlers to a started backend, whose calls reach a local service
 * with one prepared answer. expectSeen compares the outcome with a Seen and searches message and
 * log for pieces of keys and accounts. The window's store outlives a test, so checkKey puts the
 * provider back to idle before it types.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createAppLocals } from '../server/app-locals.ts';
import { createBackendCalls } from '../server/ipc/backend-calls.ts';
import { createKeyHandlers } from '../server/ipc/key-handlers.ts';
import { createMessageRegistry } from '../server/ipc/message-registry.ts';
import { createMessageTelemetry } from '../server/ipc/message-telemetry.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { PROVIDERS } from '../shared/catalog/provider-definitions.ts';
import { type ServiceAnswer, startLocalService } from '../shared/testing/local-service.ts';
import type { ProviderKeyState } from '../src/providers/provider-status.ts';
import { startBackend } from './kit/backend.ts';
import { keepLog } from './kit/kept-log.ts';
import { SERVICE_ACCOUNT } from './kit/service-account.ts';

/** The window's own modules, which need the types of a browser. */
const { updateKeyValue, validateProvider } = await vi.importActual<{
  updateKeyValue(providerId: string, field: string, text: string): void;
  validateProvider(providerId: string): Promise<void>;
}>('../src/providers/provider-keys.ts');
const { putProviders, useProviderStatuses } = await vi.importActual<{
  putProviders(providers: Record<string, ProviderKeyState>): void;
  useProviderStatuses: { getState(): Record<string, ProviderKeyState> };
}>('../src/providers/provider-status.ts');

/**
 * expectSeen looks for the digits 4711, so an error or a log line that repeats this key fails the
 * test. Another key needs another pattern there.
 */
const KEY = 'key-of-ada-4711-0815';
const ADDRESSES = {
  MORLAVEX_OPENAI_API_URL: '/openai/v1',
  MORLAVEX_GEMINI_API_URL: '/gemini',
  MORLAVEX_VERTEX_API_URL: '/vertex',
  MORLAVEX_XAI_API_URL: '/xai/v1',
  MORLAVEX_FAL_API_URL: '/fal',
  MORLAVEX_KIE_API_URL: '/kie',
  MORLAVEX_RUNWARE_API_URL: '/runware/v1',
  MORLAVEX_OPENROUTER_API_URL: '/openrouter/v1',
};

const readLog = keepLog();
beforeEach(() => {
  // A new Map for each test keeps what one test stores from the next. A missing name reads as
  // null, as in a browser.
  const storage = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (name: string) => storage.get(name) ?? null,
    setItem: (name: string, value: string) => storage.set(name, value),
    removeItem: (name: string) => storage.delete(name),
  });
});

/** Types a key into the window while its service gives this answer. */
async function checkKey(providerId: string, answer: ServiceAnswer) {
  // The service is disposed of when checkKey ends, also when a step throws, so two checks in one
  // test never share one. An answer with invalid_grant is meant for the token request itself and
  // is therefore given there too.
  await using service = await startLocalService(({ path }) =>
    // Google lets the service account in before it is asked for a model.
    path.endsWith('/token') && !JSON.stringify(answer.body).includes('invalid_grant')
      ? { body: { access_token: 'token' } }
      : answer,
  );
  // The address of the service is known only once it runs. The variables must be set before the
  // backend starts and the key is checked, or the calls would miss the prepared answer.
  for (const [name, path] of Object.entries(ADDRESSES)) vi.stubEnv(name, service.url + path);
  const configDir = temporaryFolder('keys');
  vi.stubEnv('MORLAVEX_CONFIG_DIR', configDir);
  const { libraryDir, jobs } = createGenerationBench();
  const { url } = await startBackend(jobs, createAppLocals({ libraryDir, configDir }, {}));
  const request = createMessageRegistry({
    handlers: createKeyHandlers(
      createBackendCalls(async () => ({ baseUrl: url, windowToken: '' })),
    ),
    telemetry: createMessageTelemetry(),
  });
  // Payload and answer cross as JSON text, so a property that is undefined on one side is missing
  // on the other.
  const invoke = async (name: string, payload: string) =>
    JSON.stringify(await request(name, JSON.parse(payload)));
  vi.stubGlobal('window', { morlavex: { invoke } });

  // Clears the status and the typed values of an earlier check: the page test below checks one
  // provider twice.
  putProviders({ [providerId]: { status: 'idle', keyValues: {} } });
  // Only the first key field is filled in, so a provider tested here must be checkable by that
  // field alone.
  const { key } = PROVIDERS.find(({ id }) => id === providerId)!.keyFields[0]!;
  updateKeyValue(providerId, key, providerId === 'google-vertex' ? SERVICE_ACCOUNT : KEY);
  await validateProvider(providerId);
  // Status and error are read apart, because a key can be valid and still come with a message, as
  // with an account that has no credit.
  const { status, error } = useProviderStatuses.getState()[providerId]!;
  return { isSaved: status === 'valid', error };
}

/** What the window shows, and whether the key was saved. */
const savedWith = (error?: RegExp) => ({ isSaved: true, error });
/**
 * A refusal must name its message, while savedWith() without a pattern expects none at all.
 */
const refusedWith = (error: RegExp) => ({ isSaved: false, error });
const COPY_AGAIN = refusedWith(/refused this key\. Copy it again\.$/);
const NEW_KEY = refusedWith(/no longer takes this key\. Make a new one\.$/);
const LOCKED = refusedWith(/closed or locked this account/);
const OTHER_COUNTRY = refusedWith(/doesn't serve this country/);
const NO_CREDIT = savedWith(/^This account has no credit\. Add some at/);

type Seen = ReturnType<typeof savedWith>;

async function expectSeen(provider: string, answer: ServiceAnswer, { isSaved, error }: Seen) {
  const seen = await checkKey(provider, answer);
  // An undefined pattern stays undefined, so a key that should be saved in silence fails the test
  // if it shows any message.
  expect(seen).toEqual({ isSaved, error: error && expect.stringMatching(error) });
  // A row with a new account, project or user id needs a piece of it in this pattern, or a leak of
  // it goes unnoticed.
  for (const text of [seen.error ?? '', readLog()]) {
    expect(text).not.toMatch(/4711|411082643095|481c7584|user_2abc|xa\*/);
  }
}

/**
 * The status doesn't settle the outcome. With 400 and API_KEY_INVALID the message alone separates
 * copying the key again from making a new one; with 400 and no reason, one text on location
 * refuses the key and the other saves it with a word on billing.
 */
const GOOGLE: [status: number, reason: string, message: string, Seen][] = [
  [400, 'API_KEY_INVALID', 'API key not valid. Please pass a valid API key.', COPY_AGAIN],
  [400, 'API_KEY_INVALID', 'API key expired. Please renew the API key.', NEW_KEY],
  [403, '', 'Your API key was reported as leaked. Please use another API key.', NEW_KEY],
  [403, 'API_KEY_HTTP_REFERRER_BLOCKED', 'Requests are blocked.', savedWith(/on a website/)],
  [403, 'API_KEY_SERVICE_BLOCKED', 'Requests are blocked.', savedWith(/to other services/)],
  [403, '', 'The API has not been used in project 411082643095.', savedWith(/switched off in/)],
  [403, 'CONSUMER_SUSPENDED', `Consumer 'api_key:${KEY}' has been suspended.`, LOCKED],
  [400, '', 'User location is not supported for the API use.', OTHER_COUNTRY],
  [400, '', 'Location is not supported without a billing account.', savedWith(/no billing/)],
  [429, '', 'Your project has exceeded its spending cap.', savedWith(/spending limit is reached/)],
];
test.each(GOOGLE)('Google answers %i %s %s', async (status, reason, message, seen) => {
  const body = { error: { code: status, message, details: [{ reason }] } };
  await expectSeen('google', { status, body }, seen);
});

const CLOCK =
  'Invalid JWT: Token must be in a reasonable timeframe. Check your iat and exp values.';
const invalidGrant = (error_description: string) => ({ error: 'invalid_grant', error_description });
const NO_ROLE = "Permission 'aiplatform.publisherModels.get' denied on resource '//models/gemini'";
const NO_SCOPE = 'You have insufficient permissions. Missing scopes: api.model.read.';
const NEW_TEAM =
  "Your newly created team doesn't have any credits. You can purchase those on https://console.x.ai/team/481c7584-ab46-4974-b86b-a4978384e229.";

// Some texts point two ways. "User is locked. Reason: TOP_UP." must end as missing credit and not
// as a locked account, and the 403 of xai follows the credits in `error` though `code` speaks of
// permission. A missing scope saves the key under 401 as under 403, and a refusal by kie can
// arrive with HTTP 200 and its 401 in the body.
test.each<[provider: string, status: number, body: unknown, Seen]>([
  ['google-vertex', 400, invalidGrant('Invalid JWT Signature.'), NEW_KEY],
  ['google-vertex', 400, invalidGrant(CLOCK), refusedWith(/^Check this computer's date and time/)],
  ['google-vertex', 403, { error: { message: NO_ROLE } }, savedWith(/"Vertex AI User"/)],
  ['google-vertex', 404, { error: { message: 'Publisher Model was not found' } }, savedWith()],
  ['openai', 403, { error: { message: NO_SCOPE } }, savedWith()],
  ['openai', 401, { error: { message: NO_SCOPE } }, savedWith()],
  ['openai', 403, { error: { code: 'unsupported_country_region_territory' } }, OTHER_COUNTRY],
  ['openai', 401, { error: { message: 'The account of this key was deactivated.' } }, LOCKED],
  ['openai', 401, { error: { message: `Incorrect API key provided: ${KEY}` } }, COPY_AGAIN],
  ['xai', 400, { error: 'Incorrect API key provided: xa***11.' }, COPY_AGAIN],
  ['xai', 403, { code: 'The caller does not have permission', error: NEW_TEAM }, NO_CREDIT],
  ['fal', 401, { detail: 'No user found for Key ID and Secret' }, COPY_AGAIN],
  ['fal', 403, { detail: 'User is locked. Reason: TOP_UP.' }, NO_CREDIT],
  ['kie', 200, { code: 401, msg: 'You do not have access permissions' }, COPY_AGAIN],
  ['kie', 403, 'Your request was blocked.', refusedWith(/^A VPN or a proxy/)],
  ['runware', 401, { errors: [{ code: 'invalidApiKey' }] }, COPY_AGAIN],
  ['openrouter', 401, { error: { message: 'User not found.' }, user_id: 'user_2abc' }, COPY_AGAIN],
])('%s answers %i %j', (provider, status, body, seen) =>
  expectSeen(provider, { status, body }, seen),
);

test.each(['openai', 'google', 'google-vertex', 'xai', 'fal', 'kie', 'runware', 'openrouter'])(
  'a page that answers instead of %s says nothing of the key',
  async (provider) => {
    // Both answers carry the same page, so the status alone separates a blocked way from a service
    // that is out of order.
    const body = '<!DOCTYPE html><title>Sorry</title>';
    await expectSeen(provider, { status: 403, body }, refusedWith(/^A VPN or a proxy on the way/));
    await expectSeen(provider, { status: 503, body }, refusedWith(/is out of order/));
  },
);

test('the sign-in page of a hotel is named', () =>
  expectSeen('openai', { body: '<html></html>' }, refusedWith(/^Your network answered instead/)));
