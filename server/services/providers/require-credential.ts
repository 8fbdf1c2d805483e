import { Failure } from '../../../shared/failure.ts';

/** The credential, or a failure by whose code the page tells where to connect the service. */
export function requireCredential(credential: string | undefined, missing: string) {
  const found = credential?.trim();
  if (found) return found;
  throw new Failure(missing, { code: 'CREDENTIAL_MISSING' });
}
