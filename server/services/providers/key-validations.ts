import { hash } from 'node:crypto';
import { join } from 'node:path';
import { PROVIDERS } from '../../../shared/catalog/provider-definitions.ts';
import type { ProviderDefinition } from '../../../shared/catalog/types.ts';
import { Failure } from '../../../shared/failure.ts';
import { isObject, textOf } from '../../../shared/fields.ts';
import { configFolder } from '../../application-folder.ts';
import { changeSecretJson, type Section } from '../../utils/secret-json.ts';

export const validationFile = () => join(configFolder(), 'api-key-validations.json');

/** A provider's keys in their fixed order, with an empty text for missing ones. */
export const keysOf = ({ keyFields }: ProviderDefinition, given: Section = {}) =>
  Object.fromEntries(keyFields.map(({ key }) => [key, textOf(given[key])]));

/** A hash of the keys, by which two sets can be compared without storing the keys. */
export const fingerprintKeys = ({ id }: ProviderDefinition, keys: Record<string, string>) =>
  hash('sha256', JSON.stringify([id, keys]));

/**
 * Records that a provider accepted exactly these keys, since agents may spend money only with such
 * keys. With `valid` false the record is deleted, unless it belongs to other keys.
 */
export function recordProviderValidation(
  providerId: string,
  suppliedKeys?: Record<string, string | undefined>,
  { valid = true } = {},
) {
  const provider = PROVIDERS.find(({ id }) => id === providerId);
  if (!provider) throw new Failure('Unknown provider');
  const keys = keysOf(provider, suppliedKeys);
  if (valid && Object.values(keys).includes('')) throw new Failure('Missing provider credentials');
  const fingerprint = fingerprintKeys(provider, keys);

  changeSecretJson(validationFile(), (proofs) => {
    if (valid) {
      return { ...proofs, [providerId]: { fingerprint, validatedAt: new Date().toISOString() } };
    }
    const { [providerId]: proof, ...others } = proofs;
    const isOfTheseKeys = isObject(proof) && proof.fingerprint === fingerprint;
    return proof && (!suppliedKeys || isOfTheseKeys) ? others : undefined;
  });
}
