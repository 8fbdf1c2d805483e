import { fromBase64, toBase64 } from '../../shared/base64.ts';
import { messageOf } from '../../shared/failure.ts';
import { callShell } from '../backend/shell.ts';

/**
 * Earlier versions kept provider keys in the page's storage. They are read once, to be moved into
 * the backend's store, and leave this place one by one as they arrive there.
 */
const KEYS = 'apiKeys_encrypted';
const SALT = 'apiKeys_encryptionSalt';
const VECTOR_BYTES = 12;

type LegacyProviderKeys = Record<string, Record<string, string>>;

async function openKey() {
  // The stored text is both the password and the salt.
  const secret = new TextEncoder().encode(localStorage.getItem(SALT) ?? '');
  const material = await crypto.subtle.importKey('raw', secret, 'PBKDF2', false, ['deriveKey']);
  return crypto.subtle.deriveKey(
    { name: 'PBKDF2', hash: 'SHA-256', salt: secret, iterations: 100_000 },
    material,
    { name: 'AES-GCM', length: 256 },
    false,
    ['encrypt', 'decrypt'],
  );
}

/** Nothing when there is no copy, or none that can be read. */
export async function readLegacyProviderKeys(): Promise<LegacyProviderKeys> {
  const stored = localStorage.getItem(KEYS);
  if (!stored) return {};
  try {
    const bytes = fromBase64(stored);
    const text = await crypto.subtle.decrypt(
      { name: 'AES-GCM', iv: bytes.slice(0, VECTOR_BYTES) },
      await openKey(),
      bytes.slice(VECTOR_BYTES),
    );
    return JSON.parse(new TextDecoder().decode(text));
  } catch (error) {
    console.error('[Encryption] Decryption failed:', error);
    return {};
  }
}

/** Forgets one provider's keys, and the whole copy with the last of them. */
export async function removeLegacyProviderKeys(providerId: string) {
  const { [providerId]: removed, ...left } = await readLegacyProviderKeys();
  if (!removed) return;
  if (Object.keys(left).length === 0) {
    localStorage.removeItem(KEYS);
    localStorage.removeItem(SALT);
    return;
  }
  const iv = crypto.getRandomValues(new Uint8Array(VECTOR_BYTES));
  const text = new TextEncoder().encode(JSON.stringify(left));
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await openKey(), text);
  localStorage.setItem(KEYS, toBase64(Uint8Array.of(...iv, ...new Uint8Array(sealed))));
}

/** Tells whether any have arrived. What a provider could not be asked about stays for the next start. */
export async function moveLegacyProviderKeys() {
  let hasMoved = false;
  for (const [providerId, keys] of Object.entries(await readLegacyProviderKeys())) {
    try {
      const check = await callShell('validate-keys', { providerId, keys });
      if (check.valid) {
        await callShell('save-keys', { providerId, keys, activate: false });
        hasMoved = true;
      }
      if (check.valid || check.isRefused) await removeLegacyProviderKeys(providerId);
    } catch (error) {
      console.warn(`The keys of ${providerId} could not be moved yet:`, messageOf(error));
    }
  }
  return hasMoved;
}
