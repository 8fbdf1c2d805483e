/*
 * Checks how enabled models, provider statuses and an earlier version's provider keys are read
 * back from `localStorage`, which a `Map` replaces here. The code under test is imported only
 * after that map and the `callShell` mock are in place. Tests put raw entries into the map, or let
 * `keepEarlierKeys` encrypt some, then call the readers and compare both their results and what
 * remains stored.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ALL_MODEL_IDS } from '../../shared/providers.ts';

const storage = new Map<string, string>();
vi.stubGlobal('localStorage', {
  // A `Map` gives `undefined` for an absent key, while the browser's `getItem` gives `null`.
  getItem: (key: string) => storage.get(key) ?? null,
  setItem: (key: string, value: string) => storage.set(key, value),
  removeItem: (key: string) => storage.delete(key),
});
beforeEach(() => storage.clear());

/**
 * `vi.mock` is lifted to the top of the file, so the function its factory hands out is created in
 * `vi.hoisted`, which is lifted too.
 */
const callShell = vi.hoisted(() => vi.fn());
vi.mock('../backend/shell.ts', () => ({ callShell }));

/**
 * Static imports would be evaluated before `localStorage` is replaced, so these modules are loaded
 * with `await import`.
 */
const { readEnabledModelIds, writeEnabledModelIds } = await import('./enabled-models.ts');
const { readProviderStatusCache, validProviderIds } = await import(
  '../providers/provider-status.ts'
);
const { moveLegacyProviderKeys, readLegacyProviderKeys, removeLegacyProviderKeys } = await import(
  '../providers/legacy-provider-keys.ts'
);

test('a model that was switched off stays off, and one that is new starts switched on', () => {
  expect(readEnabledModelIds()).toEqual(new Set(ALL_MODEL_IDS));
  writeEnabledModelIds(new Set(['gemini-flash']));
  expect(readEnabledModelIds()).toEqual(new Set(['gemini-flash']));
  // A model missing from the known list counts as new. The enabled list still holds only
  // `gemini-flash`, so `veo-3.1` joins it while the other known models stay off.
  const withoutNewest = ALL_MODEL_IDS.filter((id) => id !== 'veo-3.1');
  storage.set('apiProviders_knownModels', JSON.stringify(withoutNewest));
  expect(readEnabledModelIds()).toEqual(new Set(['gemini-flash', 'veo-3.1']));
  // Text that isn't JSON gives the same result as no stored choice: all models are on.
  storage.set('apiProviders_enabledModels', '{broken');
  expect(readEnabledModelIds().size).toBe(ALL_MODEL_IDS.length);
});

test('only providers whose keys were accepted count', () => {
  storage.set('apiProviders_status', '{"fal":{"status":"valid"},"kie":{"status":"invalid"}}');
  expect(validProviderIds(readProviderStatusCache())).toEqual(['fal']);
  // An array is valid JSON but not a record of providers, so it reads as empty.
  storage.set('apiProviders_status', '[]');
  expect(readProviderStatusCache()).toEqual({});
});

/** Stores keys in the form of an earlier version. */
async function keepEarlierKeys(keys: object) {
  const salt = '00112233445566778899aabbccddeeff';
  // The salt's 32 characters are encoded as text, not decoded from hex, and the same 32 bytes
  // serve as key material and as PBKDF2 salt.
  const secret = new TextEncoder().encode(salt);
  const material = await crypto.subtle.importKey('raw', secret, 'PBKDF2', false, ['deriveKey']);
  const key = await crypto.subtle.deriveKey(
    { name: 'PBKDF2', hash: 'SHA-256', salt: secret, iterations: 100_000 },
    material,
    { name: 'AES-GCM', length: 256 },
    false,
    ['encrypt'],
  );
  const iv = new Uint8Array(12).fill(7);
  const text = new TextEncoder().encode(JSON.stringify(keys));
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, text);
  storage.set('apiKeys_encryptionSalt', salt);
  // The 12 bytes of the IV come first, then the ciphertext with its tag. One character per byte
  // keeps every code below 256, which `btoa` requires.
  const letters = [...iv, ...new Uint8Array(sealed)].map((byte) => String.fromCharCode(byte));
  storage.set('apiKeys_encrypted', btoa(letters.join('')));
}

test('keys of an earlier version are read, and leave one provider at a time', async () => {
  // The `ü` takes two bytes in UTF-8, so a reader that took each byte for a character would fail
  // here.
  const keys = { fal: { apiKey: 'fal-ü' }, kie: { apiKey: 'kie' } };
  await keepEarlierKeys(keys);
  expect(await readLegacyProviderKeys()).toEqual(keys);
  await removeLegacyProviderKeys('kie');
  expect(await readLegacyProviderKeys()).toEqual({ fal: keys.fal });
  await removeLegacyProviderKeys('fal');
  // Removing the last provider also removes the salt, not just the encrypted entry.
  expect(storage.size).toBe(0);
});

test('they move to the backend, and only what arrived or was refused is forgotten here', async () => {
  const keys = { fal: { key: 'good' }, xai: { key: 'refused' }, openai: { key: 'unreachable' } };
  await keepEarlierKeys(keys);
  callShell.mockImplementation(async (name: string, { providerId }: { providerId: string }) => {
    if (name === 'save-keys') return { success: true };
    // Three outcomes: `fal` is valid, `xai` is refused, and `openai` is neither, so its key stays
    // stored.
    return { valid: providerId === 'fal', isRefused: providerId === 'xai' };
  });
  expect(await moveLegacyProviderKeys()).toBe(true);
  const saved = { providerId: 'fal', keys: keys.fal, activate: false };
  expect(callShell.mock.calls.filter(([name]) => name === 'save-keys')).toEqual([
    ['save-keys', saved],
  ]);
  expect(await readLegacyProviderKeys()).toEqual({ openai: keys.openai });
});

test('a copy that cannot be read counts as empty and is named in the log', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  storage.set('apiKeys_encrypted', 'bm90IGEga2V5');
  expect(await readLegacyProviderKeys()).toEqual({});
  await removeLegacyProviderKeys('fal');
  // Removing a provider from an unreadable copy leaves that copy in place.
  expect(storage.size).toBe(1);
  expect(log).toHaveBeenCalledWith('[Encryption] Decryption failed:', expect.anything());
  log.mockRestore();
});
