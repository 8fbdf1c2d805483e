import { Failure } from '../../../shared/failure.ts';

/** The credential. If it is missing, the error's code tells the page to show where to add it. */
export function requireCredential(credential: string | undefined, missing: string) {
  const found = credential?.trim();
  if (found) return found;
  throw new Failure(missing, { code: 'CREDENTIAL_MISSING' });
}
