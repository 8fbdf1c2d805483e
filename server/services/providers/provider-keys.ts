/*
 * Checks, saves, deletes and lists the user's provider keys, and reads balances. The methods
 * change the `settings` object that the factory received in place, so code holding the same object
 * sees a saved key at once. Checking and saving are separate calls: a check stores no key, and
 * saving doesn't ask the provider. Both first pick the provider's own fields from what was sent
 * and turn down a broken key. Errors from a provider are judged, and keys are removed from their
 * text before it is shown or logged.
 */
import { join } from 'node:path';
import { PROVIDERS } from '../../../shared/catalog/provider-definitions.ts';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { isObject } from '../../../shared/fields.ts';
import {
  cleanKey,
  FAL_NEEDS_ADMIN_KEY,
  isBrokenKey,
  type KeyCheck,
  maskKey,
  type ProviderKeyStatus,
} from '../../../shared/provider-keys.ts';
import { isProviderKeyName } from '../../app-locals.ts';
import { configFolder } from '../../application-folder.ts';
import { changeSecretJson, type Section } from '../../utils/secret-json.ts';
import { createKeyRemover, describeForLog } from './failures.ts';
import { recordProviderValidation } from './key-validations.ts';
import { judgeKey } from './key-verdict.ts';
import type { BackendSettings, GenerationProvider, ProviderKeys } from './provider.ts';

/**
 * The part of a provider that is enough to list and delete keys, so a bare catalog entry can stand
 * in for one.
 */
type KeyHolder = Pick<GenerationProvider, 'id' | 'keys' | 'onKeysChanged'>;

/**
 * Saves and deletes the user's keys. Each is kept in three places that change together: the key
 * file for the next start, the shared settings for the next generation, and the environment for
 * libraries that read it there.
 */
export function createProviderKeys(
  providers: readonly GenerationProvider[],
  settings: BackendSettings,
) {
  const keyFile = join(configFolder(), 'api-keys.json');

  /** The saved keys of providers that this version can't use any more. They can only be deleted. */
  const listFormer = (): KeyHolder[] =>
    PROVIDERS.filter(({ id }) => !providers.some((provider) => provider.id === id))
      .map(({ id, keyFields }) => ({
        id,
        keys: keyFields.map(({ key }) => key).filter(isProviderKeyName),
      }))
      .filter(({ keys }) => describeKeys(keys, settings).hasKeys);

  function find(providerId: string) {
    const provider = providers.find(({ id }) => id === providerId);
    if (provider) return provider;
    throw new Failure(`Unknown provider: ${providerId}`, { statusCode: 400 });
  }

  return {
    find,

    status: (): Record<string, ProviderKeyStatus> =>
      Object.fromEntries(
        [...providers, ...listFormer()].map(({ id, keys }) => [id, describeKeys(keys, settings)]),
      ),

    /** Checks the keys with the provider, and records the result. */
    async check(provider: GenerationProvider, sent: Section): Promise<KeyCheck> {
      const keys = pickKeys(provider, sent);
      // Returns before the provider is asked, and leaves the recorded validation as it was.
      if (hasBrokenKey(keys)) return { valid: false, error: BROKEN_KEY, isRefused: true };
      try {
        await provider.checkKeys(keys);
        recordProviderValidation(provider.id, keys);
        return { valid: true };
      } catch (error) {
        const { isRight, isRefused, reason = '' } = judgeKey(error, provider.label);
        // The keys under test may not be saved yet, so they are added to the settings for the
        // remover. Where a name is in both, the sent key takes the place of the saved one.
        const { fromText } = createKeyRemover({ ...settings, ...keys });
        const shown = fromText(reason);
        // A check can throw although the key is judged right. The key then counts as valid, and
        // the error's text, unless it is empty, goes along as a notice.
        if (isRight) {
          recordProviderValidation(provider.id, keys);
          return { valid: true, ...(shown && { notice: shown }) };
        }
        // Other failures say nothing against the key, so an earlier validation is kept.
        if (isRefused) forgetValidation(provider.id, keys);
        console.error(`[API Keys] Validation failed for ${provider.id}:`, shown);
        // The service's own words may name the account.
        const stack = describeForLog(error).replace(messageOf(error), () => shown);
        // Only the message has been cleaned so far; the rest of the stack goes through the remover
        // here.
        console.error('[API Keys] Stack:', fromText(stack));
        return { valid: false, error: shown || 'Validation failed', isRefused };
      }
    },

    async readBalance(providerId: string) {
      // Doesn't use `find`, so an unknown id gets the same 404 as a provider that tells no
      // balance.
      const provider = providers.find(({ id }) => id === providerId);
      if (!provider?.readBalance) {
        throw new Failure(`${providerId} tells no balance`, { statusCode: 404 });
      }
      if (!describeKeys(provider.keys, settings).hasKeys) {
        // Relies on the catalog having an entry for each provider that can read a balance.
        const { name } = PROVIDERS.find(({ id }) => id === providerId)!;
        throw new Failure(`${name} API key not configured`, { statusCode: 400 });
      }
      try {
        // The `await` is needed: without it a rejected promise would leave the `try` and miss the
        // handling below.
        return await provider.readBalance(settings);
      } catch (error) {
        // This error is recognized by its text and passed on unchanged, since it asks for a
        // different kind of key.
        const needsOtherKey = messageOf(error) === FAL_NEEDS_ADMIN_KEY;
        const { reason = 'This key may not read the balance.' } = needsOtherKey
          ? { reason: FAL_NEEDS_ADMIN_KEY }
          : judgeKey(error, provider.label);
        // An error without a status becomes 500, and one below 400 is raised: 200 becomes 400,
        // while 403 stays.
        throw new Failure(createKeyRemover(settings).fromText(reason), {
          statusCode: Math.max(400, (error as Failure).statusCode ?? 500),
        });
      }
    },

    save(provider: GenerationProvider, sent: Section, { activate = true } = {}) {
      const keys = pickKeys(provider, sent);
      if (hasBrokenKey(keys)) throw new Failure(BROKEN_KEY, { statusCode: 400 });
      // The file comes first: if changing it throws, the settings and the environment still hold
      // the earlier keys.
      changeSecretJson(keyFile, (content) => {
        const earlier = Object.hasOwn(content, provider.id) ? content[provider.id] : undefined;
        // Fields that weren't sent keep their saved values: a section with A, saved again with
        // only B, ends up with both. A section that isn't an object is replaced.
        return { ...content, [provider.id]: { ...(isObject(earlier) && earlier), ...keys } };
      });
      Object.assign(settings, keys);
      Object.assign(process.env, keys);
      // With `activate` off the keys are stored just the same, but the provider isn't told.
      if (activate) provider.onKeysChanged?.('saved');
      console.log(`[API Keys] Saved keys for ${provider.id}`);
    },

    delete(providerId: string) {
      // Former providers are looked up first because `find` throws for an id that isn't among the
      // present ones.
      const provider: KeyHolder =
        listFormer().find(({ id }) => id === providerId) ?? find(providerId);
      // Takes out the provider's section and keeps the others. Without such a section the callback
      // returns undefined in place of new content.
      changeSecretJson(keyFile, ({ [provider.id]: section, ...others }) =>
        section === undefined ? undefined : others,
      );
      // The entries are deleted and not set to undefined, because `process.env` would turn that
      // into the text 'undefined'.
      for (const name of provider.keys) {
        delete settings[name];
        delete process.env[name];
      }
      recordProviderValidation(provider.id, undefined, { valid: false });
      provider.onKeysChanged?.('deleted');
      console.log(`[API Keys] Deleted keys for ${provider.id}`);
    },
  };
}

/**
 * Only the provider's own key names are accepted, since others would end up in the file and the
 * environment.
 */
function pickKeys({ keys }: GenerationProvider, sent: Section) {
  const picked: ProviderKeys = {};
  for (const name of keys) {
    const key = Object.hasOwn(sent, name) ? sent[name] : undefined;
    // A value that isn't a string is skipped, so the result can lack some names or be empty.
    if (typeof key === 'string') picked[name] = cleanKey(key);
  }
  return picked;
}

const BROKEN_KEY = "This isn't the whole key. Copy it again.";
/**
 * False when no key was picked, so an empty selection isn't reported as broken.
 */
const hasBrokenKey = (keys: ProviderKeys) => Object.values(keys).some(isBrokenKey);

function describeKeys(names: GenerationProvider['keys'], settings: ProviderKeys) {
  // A provider that needs two keys and has one counts as having none, and nothing masked is shown.
  if (!names.every((name) => settings[name])) return { hasKeys: false };
  const masked = names.map((name) => [name, maskKey(settings[name])]);
  return { hasKeys: true, maskedKeys: Object.fromEntries(masked) };
}

/**
 * Runs while `check` is handling an error; an exception from here would replace the answer about
 * the key.
 */
function forgetValidation(providerId: string, keys: ProviderKeys) {
  try {
    recordProviderValidation(providerId, keys, { valid: false });
  } catch {
    // The provider's refusal is more important to the user than this error.
  }
}
