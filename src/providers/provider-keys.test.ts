/*
 * Tests how provider keys and the xAI account change the provider statuses, with the shell
 * replaced by a table of answers. A test sets the answers it needs, calls the functions as the
 * screens would, and reads the result from the status store. Time is faked, so the looks at a
 * running sign-in can be counted and connectedAt is known beforehand.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import type { ProviderKeyState } from './provider-status.ts';

const storage = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => storage.get(key) ?? null,
  setItem: (key: string, value: string) => storage.set(key, value),
  removeItem: (key: string) => storage.delete(key),
});

/** The shell's answers by message; a function answers anew each time. */
let answers: Record<string, unknown>;
const asked = vi.fn();
vi.mock('../backend/shell.ts', () => ({
  async callShell(name: string, payload?: object) {
    asked(name, payload);
    const answer = answers[name];
    // A function may give a promise, which the async callShell then waits for, so an answer can do
    // work of its own before it arrives.
    const given = typeof answer === 'function' ? answer(payload) : answer;
    if (given instanceof Error) throw given;
    return given;
  },
}));

/**
 * Imported here and not at the top, so that the modules load after localStorage is stubbed and
 * `asked` exists.
 */
const { deleteProvider, synchroniseProviders, updateKeyValue, useProviderList, validateProvider } =
  await import('./provider-keys.ts');
const { connectSuperGrok, disconnectSuperGrok, selectXaiAuthMethod } = await import(
  './xai-account.ts'
);
const { putProviders, useProviderStatuses } = await import('./provider-status.ts');

const idle: ProviderKeyState = { status: 'idle', keyValues: {} };
const provider = (id: string) => useProviderStatuses.getState()[id];
const signedOut = { connected: false, activeMode: 'api-key', loginStatus: 'idle' };
const account = { connected: true, activeMode: 'oauth', email: 'a@b.c', loginStatus: 'connected' };

beforeEach(() => {
  // The clock starts at 1000, which is the connectedAt that the tests expect.
  vi.useFakeTimers({ now: 1000 });
  asked.mockClear();
  answers = {
    'validate-keys': { valid: true },
    'save-keys': { success: true },
    'delete-keys': { success: true },
    'xai-sign-in-start': { authUrl: 'https://auth.x.ai/', status: 'pending' },
    'open-in-browser': { success: true },
    'xai-disconnect': { success: true },
    'xai-sign-in-status': signedOut,
  };
  // The status store lives as long as its module, so both providers are set back before each test.
  putProviders({ fal: idle, xai: idle });
});

test('an accepted key is saved, and remembered by its end alone', async () => {
  // The spaces are there to be trimmed: the masked key ends in 1234 and not in a space.
  updateKeyValue('fal', 'FAL_API_KEY', ' secret-1234 ');
  await validateProvider('fal');
  expect(asked.mock.calls.map(([name]) => name)).toEqual(['validate-keys', 'save-keys']);
  const maskedKeys = { FAL_API_KEY: '••••1234' };
  expect(provider('fal')).toMatchObject({ status: 'valid', maskedKeys, connectedAt: 1000 });
  expect(JSON.stringify([provider('fal'), ...storage])).not.toContain('secret');
});

const refused = { valid: false, error: 'Invalid Fal AI key' };
// A reason given by the backend is shown as it is. Without one, or with an empty message, a
// general text takes its place.
test.each([
  ['validate-keys', refused, 'Invalid Fal AI key'],
  ['validate-keys', { valid: false }, 'Invalid API key'],
  ['save-keys', new Failure('The disk is full'), 'The disk is full'],
  ['validate-keys', new Failure(''), 'Validation failed'],
])('when %s answers %o, the person reads "%s"', async (name, answer, error) => {
  answers[name] = answer;
  updateKeyValue('fal', 'FAL_API_KEY', 'key');
  await validateProvider('fal');
  expect(provider('fal')).toMatchObject({ status: 'invalid', error });
  // Typing again takes back the refusal, so an old error does not stand beside a new key.
  updateKeyValue('fal', 'FAL_API_KEY', 'key2');
  expect(provider('fal')).toMatchObject({ status: 'idle', error: undefined });
});

test('a key that could not be deleted stays, and says why', async () => {
  putProviders({ fal: { ...idle, status: 'valid', maskedKeys: { FAL_API_KEY: '••••1234' } } });
  answers['delete-keys'] = new Failure('The disk is full');
  await deleteProvider('fal');
  expect(provider('fal')).toMatchObject({ status: 'valid', error: 'The disk is full' });
  answers['delete-keys'] = { success: true };
  await deleteProvider('fal');
  expect(provider('fal')).toMatchObject({ ...idle, maskedKeys: undefined, error: undefined });
});

const key = { hasKeys: true, maskedKeys: { XAI_API_KEY: '••••5678' } };
const none = { hasKeys: false };
// With both a key and an account, activeMode decides, even after a sign-in that has ended. With no
// key the connected account is used although activeMode says 'api-key', and when the account can't
// be asked about, the key counts alone.
test.each([
  [none, signedOut, { status: 'idle', oauthConnected: false }],
  [key, signedOut, { status: 'valid', authMethod: 'api-key', connectedAt: 1000 }],
  [key, account, { status: 'valid', authMethod: 'supergrok', accountEmail: 'a@b.c' }],
  [key, { ...account, activeMode: 'api-key' }, { authMethod: 'api-key', oauthConnected: true }],
  [
    key,
    { ...signedOut, activeMode: 'oauth', loginStatus: 'error', error: 'Your sign-in has ended.' },
    {
      status: 'valid',
      authMethod: 'supergrok',
      oauthConnected: false,
      error: 'Your sign-in has ended.',
    },
  ],
  [none, { ...account, activeMode: 'api-key' }, { authMethod: 'supergrok', status: 'valid' }],
  [key, new Failure('Out of reach'), { status: 'valid', authMethod: 'api-key' }],
])('xAI with key %o and account %o', async (xai, status, expected) => {
  answers['key-status'] = { xai };
  answers['xai-sign-in-status'] = status;
  await synchroniseProviders();
  expect(provider('xai')).toMatchObject(expected);
});

test('the backend knows which providers there are, but not what was done since it was asked', async () => {
  putProviders({
    openai: { ...idle, status: 'valid' },
    fal: idle,
    pika: { ...idle, status: 'valid' },
  });
  // Saves a key for fal while the question is still open. The answer then says that fal has none,
  // which was true only when it was asked.
  answers['key-status'] = async () => {
    updateKeyValue('fal', 'FAL_API_KEY', 'key-1234');
    await validateProvider('fal');
    return { google: { hasKeys: true }, openai: none, fal: none };
  };
  await synchroniseProviders();
  const states = Object.entries(useProviderStatuses.getState());
  // google is new, openai loses its key, fal keeps what was done meanwhile, and pika disappears
  // because the answer doesn't name it.
  expect(states.map(([id, { status }]) => `${id} ${status}`)).toEqual([
    'google valid',
    'openai idle',
    'fal valid',
  ]);
  answers['key-status'] = new Failure('The backend does not answer');
  await synchroniseProviders();
  expect(useProviderList.getState()).toMatchObject({
    state: 'failed',
    trouble: expect.stringMatching(/does not answer/),
  });
  // An unanswered question says nothing about the keys, so the statuses stay as they were.
  expect(provider('fal')?.status).toBe('valid');
});

test('an xAI account connects when the browser has come back, and leaves its key in place', async () => {
  const connecting = connectSuperGrok();
  // The first look comes after 2000 ms, so one millisecond earlier the browser was the last thing
  // asked for.
  await vi.advanceTimersByTimeAsync(1999);
  expect(asked).toHaveBeenLastCalledWith('open-in-browser', { url: 'https://auth.x.ai/' });
  await vi.advanceTimersByTimeAsync(2001);
  // After 4000 ms two looks have found no account, and the sign-in is still waited for.
  expect(provider('xai')).toMatchObject({ oauthConnecting: true });
  answers['xai-sign-in-status'] = account;
  await vi.advanceTimersByTimeAsync(2000);
  await connecting;
  const route = { status: 'valid', authMethod: 'supergrok', oauthConnected: true };
  expect(provider('xai')).toMatchObject({ ...route, oauthConnecting: false });

  updateKeyValue('xai', 'XAI_API_KEY', 'xai-5678');
  answers['validate-keys'] = refused;
  await validateProvider('xai');
  // A refused key only adds its error; the connected account remains the way in.
  expect(provider('xai')).toMatchObject({ ...route, error: refused.error });
  answers['validate-keys'] = { valid: true };
  await validateProvider('xai');
  expect(provider('xai')).toMatchObject({ status: 'valid', authMethod: 'api-key' });
  await deleteProvider('xai');
  // With the key deleted, the status falls back to the account, which was connected all along.
  expect(provider('xai')).toMatchObject(route);
  answers['xai-mode'] = new Failure('Add and validate an xAI API key first.');
  await selectXaiAuthMethod('api-key');
  expect(provider('xai')).toMatchObject({
    ...route,
    error: expect.stringMatching(/^Add and validate/),
  });
  await disconnectSuperGrok();
  // Neither a key nor an account is left now, so the provider is idle.
  expect(provider('xai')).toMatchObject({ status: 'idle', oauthConnected: false });
});

test.each([
  [{ ...signedOut, loginStatus: 'error', error: 'Refused' }, 'Refused', 1],
  [{ ...signedOut, loginStatus: 'pending' }, 'xAI login timed out', 150],
])('a sign-in that meets %o ends with "%s" after %i looks', async (status, error, looks) => {
  answers['xai-sign-in-status'] = status;
  const connecting = connectSuperGrok();
  // 150 looks, 2000 ms apart, take 300,000 ms. The refused sign-in is given the same time, so its
  // single look shows that the asking has stopped.
  await vi.advanceTimersByTimeAsync(2000 * 150);
  await connecting;
  expect(provider('xai')).toMatchObject({ status: 'invalid', error, oauthConnecting: false });
  expect(asked.mock.calls.filter(([name]) => name === 'xai-sign-in-status')).toHaveLength(looks);
});

test('a sign-in that was given up says nothing more', async () => {
  const connecting = connectSuperGrok();
  await vi.advanceTimersByTimeAsync(2500);
  await disconnectSuperGrok();
  // A look that still ran would now find a connected account and turn the status to valid.
  answers['xai-sign-in-status'] = account;
  // Long enough for the looks that would have come at 4000 and 6000 ms.
  await vi.advanceTimersByTimeAsync(4000);
  await connecting;
  expect(provider('xai')).toMatchObject({
    status: 'idle',
    oauthConnected: false,
    error: undefined,
  });
});
