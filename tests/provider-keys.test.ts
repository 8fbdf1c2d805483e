/*
 * Follows a provider's key through the backend: it is checked against a sandbox service, written
 * to a file in a temporary folder, used for drawing, and deleted. setUp starts a backend on that
 * folder and hands out calls to it; starting it again on the same folder shows what outlasts a
 * restart. A successful check leaves a fingerprint in a second file, which serves as the proof of
 * a good key. Answers and the log are searched for the key along the way, so a leak fails a test
 * that is about something else.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AppLocals, createAppLocals } from '../server/app-locals.ts';
import { createBackendCalls } from '../server/ipc/backend-calls.ts';
import { createKeyHandlers } from '../server/ipc/key-handlers.ts';
import { createMessageRegistry } from '../server/ipc/message-registry.ts';
import { createMessageTelemetry } from '../server/ipc/message-telemetry.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { ALL_MODEL_IDS } from '../shared/providers.ts';
import { resolveActiveModelIds } from '../src/models/active-models.ts';
import { validProviderIds } from '../src/providers/provider-status.ts';
import { mergeKeys } from '../src/providers/provider-sync.ts';
import { startBackend } from './kit/backend.ts';
import { keepLog } from './kit/kept-log.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';
import { PRIVATE_KEY, SERVICE_ACCOUNT } from './kit/service-account.ts';

const KEY = 'sk-openai-secret-98765';
const KEY_NAMES = ['OPENAI_API_KEY', 'FAL_API_KEY', 'KIE_API_KEY', 'XAI_API_KEY'];
const CHECK = 'GET /openai/v1/models';

const sandbox = await shareProviderSandbox();
let configDir: string;
const readLog = keepLog();

// A fresh folder for each test, since some of them expect that a file is missing or that nothing
// was written at all.
beforeEach(() => {
  configDir = temporaryFolder('keys');
});
afterEach(() => {
  expect(readLog()).not.toContain(KEY);
});

/** A backend, which can be started anew on the same configuration. */
async function setUp() {
  const { libraryDir, jobs } = createGenerationBench();
  vi.stubEnv('MORLAVEX_CONFIG_DIR', configDir);
  // Undefined takes the variable away, so that a key from the machine's own environment can't
  // stand in for one that a test has to save first.
  for (const name of KEY_NAMES) vi.stubEnv(name, undefined);
  let settings: AppLocals;
  let backend: Awaited<ReturnType<typeof startBackend>>;

  async function start() {
    settings = createAppLocals({ libraryDir, configDir }, {});
    backend = await startBackend(jobs, settings);
  }
  // The tests call the backend through this function, because it also searches the whole answer
  // for the key, errors included.
  async function call(path: string, body?: object) {
    const answer = await backend.call(path, body);
    expect(JSON.stringify(answer)).not.toContain(KEY);
    return answer;
  }
  await start();
  return {
    start,
    call,
    // These are functions because start replaces both the settings and the backend. A value copied
    // here would still belong to the first backend after a restart.
    settings: () => settings,
    url: () => backend.url,
    draw: () => call('generate-image', { imageModel: 'gpt-image-2', prompt: 'A fox' }),
  };
}

const read = (name: string) => JSON.parse(readFileSync(join(configDir, name), 'utf8'));
/**
 * The provider must be found in spite of spaces and capitals, the key must lose its spaces, and
 * PATH must be dropped: what ends up in the file is openai with OPENAI_API_KEY alone.
 */
const openai = { providerId: ' OpenAI ', keys: { OPENAI_API_KEY: ` ${KEY} `, PATH: '/evil' } };

test('a key is checked, saved, used at once, found again after a restart and deleted', async () => {
  // Entries of other providers, even a list where an object of keys belongs, have to come through
  // saving and deleting unchanged.
  const others = { fal: { FAL_API_KEY: 'fal-secret' }, somebody: ['else'] };
  writeFileSync(join(configDir, 'api-keys.json'), JSON.stringify(others));
  const { start, call, draw, settings } = await setUp();
  expect(await draw()).toMatchObject({
    status: 500,
    body: { error: expect.stringMatching(/^OpenAI API key not/) },
  });

  expect(await call('keys/validate', openai)).toEqual({ status: 200, body: { valid: true } });
  expect(await call('keys/save', openai)).toEqual({ status: 200, body: { success: true } });
  expect(await draw()).toMatchObject({ status: 200 });
  expect(read('api-keys.json')).toEqual({ ...others, openai: { OPENAI_API_KEY: KEY } });
  // The proof is 64 hexadecimal digits, so the second file can tell whether a key is the checked
  // one without containing it.
  expect(read('api-key-validations.json').openai.fingerprint).toMatch(/^[\da-f]{64}$/);
  for (const file of ['api-keys.json', 'api-key-validations.json']) {
    // The mask cuts the file type off the mode and leaves the permissions; 0o600 lets the owner
    // read and write, and nobody else.
    expect(statSync(join(configDir, file)).mode & 0o777).toBe(0o600);
  }

  await start();
  // The new backend knows the key from the file alone. Its status shows the last four characters,
  // so a key that ends in 98765 appears as ••••8765.
  expect((await call('keys/status')).body).toMatchObject({
    openai: { hasKeys: true, maskedKeys: { OPENAI_API_KEY: '••••8765' } },
    google: { hasKeys: false },
  });
  expect(await call('keys/delete', { providerId: 'openai' })).toMatchObject({ status: 200 });
  expect(read('api-keys.json')).toEqual(others);
  expect(read('api-key-validations.json')).toEqual({});
  // Deleting has to reach the running backend as well as the files: the setting is gone, the
  // environment holds no copy, and the next drawing fails as it did before the key was saved.
  expect(settings().OPENAI_API_KEY).toBeUndefined();
  expect(process.env).not.toHaveProperty('OPENAI_API_KEY');
  expect(await draw()).toMatchObject({ status: 500 });
});

test('a key is taken without what copying has added, and refused when it isn’t whole', async () => {
  const { call, settings } = await setUp();
  const send = (path: string, key: string) =>
    call(path, { ...openai, keys: { OPENAI_API_KEY: key } });
  // A zero-width space in front, a line break and a space after the first nine characters, and a
  // no-break space at the end. The trim of both ends wouldn't be enough, as the break sits between
  // "sk-openai" and the rest.
  const copied = `\u200b${KEY.slice(0, 9)}\n ${KEY.slice(9)}\u00a0`;
  expect((await send('keys/validate', copied)).body).toEqual({ valid: true });
  await send('keys/save', copied);
  expect(settings().OPENAI_API_KEY).toBe(KEY);

  const error = "This isn't the whole key. Copy it again.";
  // Bullets or an ellipsis in a key mean that a masked form was copied. The check says so in its
  // body, while saving answers with status 400 and leaves the earlier key in use.
  expect((await send('keys/validate', 'sk-••••8765')).body).toMatchObject({ valid: false, error });
  expect(await send('keys/save', 'sk-open…8765')).toMatchObject({ status: 400, body: { error } });
  expect(settings().OPENAI_API_KEY).toBe(KEY);
});

test('keys that no model uses any more can still be deleted', async () => {
  const kling = { KLING_ACCESS_KEY: 'access-1234', KLING_SECRET_KEY: KEY };
  writeFileSync(join(configDir, 'api-keys.json'), JSON.stringify({ kling }));
  const { call, settings } = await setUp();
  expect((await call('keys/status')).body.kling).toMatchObject({ hasKeys: true });
  const request = { providerId: 'kling' };
  // A provider that has no models left is known for its status and for deletion, but takes no new
  // keys. Once its entry is deleted, it vanishes from the status too.
  expect(await call('keys/save', { ...request, keys: kling })).toMatchObject({ status: 400 });
  expect(await call('keys/delete', request)).toMatchObject({ status: 200 });
  expect(read('api-keys.json')).toEqual({});
  expect(settings().KLING_SECRET_KEY).toBeUndefined();
  expect((await call('keys/status')).body).not.toHaveProperty('kling');
});

const UNREACHABLE = "OpenAI can't be reached. Are you online?";

// The last column tells whether the proof outlives the failed check. Of these failures just the
// 401 speaks against the key itself; a service that is down, busy or out of reach says nothing
// about it.
test.each([
  [
    { status: 401, message: `Incorrect key ${KEY}` },
    'OpenAI refused this key. Copy it again.',
    false,
  ],
  [{ status: 500, message: 'Out of order' }, 'OpenAI is out of order. Try again later.', true],
  [{ status: 429, nonsense: true }, 'OpenAI is busy. Try again in a minute.', true],
  [{ drop: true }, UNREACHABLE, true],
])(
  'a check that meets %o says why; the proof of a good key stays: %s, %s',
  async (fault, error, stays) => {
    const { call } = await setUp();
    // This first check succeeds and writes the proof, without which there would be nothing for the
    // second one to keep or remove.
    await call('keys/validate', openai);
    await sandbox.addFault(CHECK, fault);
    const refused = { valid: false, error, isRefused: !stays };
    expect((await call('keys/validate', openai)).body).toEqual(refused);
    expect(readLog()).toContain(`[API Keys] Validation failed for openai:" "${error}"`);
    // The log has to name the function in which the check failed, in addition to the sentence that
    // the person reads.
    expect(readLog()).toMatch(/\[API Keys\] Stack:" ".*\bcheckKeys\b/);
    expect(Object.hasOwn(read('api-key-validations.json'), 'openai')).toBe(stays);
  },
);

test('a refused key leaves the proof of another one alone', async () => {
  const { call } = await setUp();
  await call('keys/validate', openai);
  await sandbox.addFault(CHECK, { status: 401 });
  // The proof belongs to one particular key. When a different one is refused, the saved key is
  // still as good as before, so its proof must not go with the refusal.
  await call('keys/validate', { ...openai, keys: { OPENAI_API_KEY: 'another' } });
  expect(read('api-key-validations.json')).toHaveProperty('openai');
});

// The first three are names that every plain object inherits, so a lookup without an own-property
// check would find something for them. The message shows the name in small letters: toString is
// reported as tostring.
test.each(['__proto__', 'constructor', 'toString', 'pika', 'nobody'])(
  'nothing is kept for %s, which this version does not know',
  async (providerId) => {
    const { call } = await setUp();
    const request = { providerId, keys: { polluted: 'yes' } };
    const error = `Unknown provider: ${providerId.toLowerCase()}`;
    for (const path of ['keys/save', 'keys/delete']) {
      expect(await call(path, request)).toEqual({ status: 400, body: { error } });
    }
    const refused = { status: 400, body: { valid: false, error } };
    expect(await call('keys/validate', request)).toEqual(refused);
    // Refusing must come before any writing: not even an empty key file may appear.
    expect(readdirSync(configDir)).toEqual([]);
    // A new empty object would show the property if the keys had been written to the shared
    // prototype by way of __proto__.
    expect({}).not.toHaveProperty('polluted');
  },
);

test('a request that lacks something is refused', async () => {
  const { call } = await setUp();
  const error = 'Missing providerId or keys';
  expect(await call('keys/save', { providerId: 'fal', keys: 'text' })).toMatchObject({
    status: 400,
    body: { error },
  });
  // A check that lacks its keys answers with status 200 and valid: false, unlike saving, which
  // answers 400. Callers have to look at the body to learn how a check went.
  expect(await call('keys/validate', { providerId: 'fal' })).toEqual({
    status: 200,
    body: { valid: false, error },
  });
  expect((await call('keys/delete', {})).body.error).toBe('Missing providerId');
});

test('a damaged key file is kept beside the new one', async () => {
  const { call } = await setUp();
  // The text breaks off after a whole key, so the copy that is set aside holds a secret as well
  // and needs the same narrow permissions as the key file.
  writeFileSync(join(configDir, 'api-keys.json'), `{"fal": {"FAL_API_KEY": "${KEY}" oops`);
  expect(await call('keys/save', openai)).toMatchObject({ status: 200 });
  const copy = readdirSync(configDir).find((name) => name.includes('.corrupt-'))!;
  expect(readFileSync(join(configDir, copy), 'utf8')).toContain('oops');
  expect(statSync(join(configDir, copy)).mode & 0o777).toBe(0o600);
  expect(read('api-keys.json')).toEqual({ openai: { OPENAI_API_KEY: KEY } });
});

test('a key file that cannot be read refuses the change', async () => {
  const { call, settings } = await setUp();
  // A folder in the place of the file makes reading fail in another way than a missing or damaged
  // file does. The change is then refused, and the running backend must not take the key either.
  mkdirSync(join(configDir, 'api-keys.json'));
  expect(await call('keys/save', openai)).toMatchObject({ status: 500 });
  expect(settings().OPENAI_API_KEY).toBeUndefined();
});

test('fal and Kie tell what is left to spend', async () => {
  const { call } = await setUp();
  const error = 'Fal AI API key not configured';
  expect(await call('keys/balance/fal')).toEqual({ status: 400, body: { error } });
  await call('keys/save', { providerId: 'fal', keys: { FAL_API_KEY: KEY } });
  const balance = { amount: 24.5, currency: 'USD', scope: 'account' };
  expect((await call('keys/balance/fal')).body).toEqual({ balance });
  // The service's bare 403 is turned into a sentence about the kind of key that is needed, and the
  // status is passed on.
  await sandbox.addFault('GET /fal/api/v1/account/billing', { status: 403 });
  expect(await call('keys/balance/fal')).toEqual({
    status: 403,
    body: { error: 'Fal balance requires an Admin API key' },
  });
  await call('keys/save', { providerId: 'kie', keys: { KIE_API_KEY: KEY } });
  const credits = { amount: 12345, currency: 'credits', scope: 'account' };
  // Kie's credits come twice in the answer: as a bare number and in the same form of balance that
  // fal has.
  expect((await call('keys/balance/kie')).body).toEqual({ credits: 12345, balance: credits });
  expect(await call('keys/balance/openai')).toMatchObject({ status: 404 });
});

test('a service account is taken, opens its models, and is forgotten, without a word of its key', async () => {
  const { call, settings, start } = await setUp();
  // One line of the key is searched for, not the whole: in JSON the line breaks are escaped, so
  // the whole key would not be found even if it were there.
  const secret = PRIVATE_KEY.split('\n')[1]!;
  const keys = { GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON: `${SERVICE_ACCOUNT}\n` };
  const providerId = 'google-vertex';
  // Counts the Vertex models that the window would offer, by the window's own steps: the status is
  // merged into its keys, these give the valid providers, and those give the active models. With
  // all models enabled, a missing provider is what brings the count to 0.
  const offered = async () => {
    const { body } = await call('keys/status');
    expect(JSON.stringify(body)).not.toContain(secret);
    const validatedProviderIds = validProviderIds(mergeKeys({}, {}, body));
    const enabledModels = new Set(ALL_MODEL_IDS);
    const { activeModelIds } = resolveActiveModelIds({ enabledModels, validatedProviderIds });
    return [...activeModelIds].filter((id) => id.startsWith('vertex-')).length;
  };
  const draw = () => call('generate-image', { imageModel: 'vertex-gemini-flash', prompt: 'A fox' });
  expect([await offered(), (await draw()).body.error]).toEqual([
    0,
    'Google Vertex credentials are not configured.',
  ]);

  // Text that isn't a service account counts as a refusal of the key, not as a passing failure. It
  // contains the secret, so an error that quoted it would be caught by the search of the log.
  const broken = { GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON: `${secret} oops` };
  const refused = await call('keys/validate', { providerId, keys: broken });
  expect(refused.body).toMatchObject({ valid: false, isRefused: true });
  expect((await call('keys/validate', { providerId, keys })).body).toEqual({ valid: true });
  await call('keys/save', { providerId, keys });
  await start();
  // This comes after a restart, so both the account and the proof of its check were read from the
  // files.
  expect([await offered(), (await draw()).status]).toEqual([5, 200]);
  const project = '/vertex/v1beta1/projects/:project/locations/:location';
  // The service repeats the whole account in its error, and the person may see just [redacted] in
  // its place.
  await sandbox.addFault(`POST ${project}/publishers/google/models/:method`, {
    status: 403,
    message: `No access for ${SERVICE_ACCOUNT}`,
  });
  expect((await draw()).body.error).toBe('No access for [redacted]');

  await call('keys/delete', { providerId });
  expect([await offered(), read('api-keys.json')]).toEqual([0, {}]);
  expect(settings()).not.toHaveProperty('GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON');
  expect(readLog()).not.toContain(secret);
});

test('the window does all of it by messages', async () => {
  const { url, call } = await setUp();
  await call('keys/save', { providerId: 'kie', keys: { KIE_API_KEY: KEY } });
  const address = async () => ({ baseUrl: url(), windowToken: '' });
  const request = createMessageRegistry({
    handlers: createKeyHandlers(createBackendCalls(address)),
    telemetry: createMessageTelemetry(),
  });
  const fal = { providerId: 'fal', keys: { FAL_API_KEY: KEY } };
  const disconnected = expect.objectContaining({ connected: false });
  // The order of the rows matters: fal has to be saved before its status and balance are asked
  // for, and deleted after them. Kie's balance rests on the key saved before the loop, and the
  // sign-in has to be started before there is one to disconnect.
  for (const [name, payload, value] of [
    ['validate-keys', fal, { valid: true }],
    ['save-keys', fal, { success: true }],
    [
      'key-status',
      {},
      expect.objectContaining({ fal: expect.objectContaining({ hasKeys: true }) }),
    ],
    ['provider-balance', fal, { balance: expect.objectContaining({ amount: 24.5 }) }],
    ['kie-balance', {}, expect.objectContaining({ credits: 12345 })],
    ['delete-keys', fal, { success: true }],
    ['xai-sign-in-start', {}, expect.objectContaining({ status: 'pending' })],
    ['xai-disconnect', {}, { success: true }],
    ['xai-sign-in-status', {}, disconnected],
  ] as const) {
    // The name stands on both sides so that a failure tells which message went wrong.
    expect([name, await request(name, payload)]).toEqual([name, { ok: true, value }]);
  }
  // A refusal by the backend doesn't throw here: it arrives as a value with ok: false, its
  // sentence and its HTTP status.
  expect(await request('xai-mode', { mode: 'oauth' })).toMatchObject({
    ok: false,
    message: 'Connect SuperGrok first.',
    statusCode: 400,
  });
});
