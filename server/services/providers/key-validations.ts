import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { PROVIDERS } from '../../../shared/catalog/provider-definitions.ts';
import { Failure } from '../../../shared/failure.ts';
import { configFolder } from '../../application-folder.ts';
import { changeSecretJson, isSection } from '../../utils/secret-json.ts';

const validationFile = () => join(configFolder(), 'api-key-validations.json');

/**
 * Keeps the proof that a provider accepted exactly these keys: agents may spend money only with such
 * keys. With `valid` false the proof goes, but a refused key leaves the proof of another one alone.
 */
export function recordProviderValidation(
  providerId: string,
  suppliedKeys?: Record<string, string | undefined>,
  { valid = true } = {},
) {
  const provider = PROVIDERS.find(({ id }) => id === providerId);
  if (!provider) throw new Failure('Unknown provider');
  const keys = provider.keyFields.map(({ key }) => [key, suppliedKeys?.[key]?.trim() ?? '']);
  if (valid && keys.some(([, value]) => !value)) throw new Failure('Missing provider credentials');
  const fingerprint = createHash('sha256')
    .update(JSON.stringify([providerId, Object.fromEntries(keys)]))
    .digest('hex');

  changeSecretJson(validationFile(), (proofs) => {
    if (valid) {
      return { ...proofs, [providerId]: { fingerprint, validatedAt: new Date().toISOString() } };
    }
    const { [providerId]: proof, ...others } = proofs;
    const isOfTheseKeys = isSection(proof) && proof.fingerprint === fingerprint;
    return proof && (!suppliedKeys || isOfTheseKeys) ? others : undefined;
  });
}
