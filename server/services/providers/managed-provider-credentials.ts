/*
 * Joins one key store with the repairs and the consent check that work on it, and hands out their
 * functions as a single flat object. All of them are given the same `keys` object, so they have
 * one sign-in in common. One such object is made when the module loads, and its functions are
 * exported for the process; a further call of the factory gives an independent set.
 */
import {
  createAccountKeys,
  type KeyedAccountSession,
  requireSignIn,
} from './managed-account/account-keys.ts';
import type { SignInContext } from './managed-account/account-service.ts';
import { createAgreementCheck } from './managed-account/agreement-check.ts';
import { createKeyRepairs } from './managed-account/key-repairs.ts';

/**
 * Thirty seconds. Unless the caller passes another limit, the key store, the repairs and the
 * agreement check all get this one.
 */
const REPAIR_TIMEOUT_MS = 30_000;

/** Access to the managed models for the account that is signed in. */
export function createManagedProviderCredentials({ repairTimeoutMs = REPAIR_TIMEOUT_MS } = {}) {
  const keys = createAccountKeys(repairTimeoutMs);
  const repairs = createKeyRepairs(keys, repairTimeoutMs);
  return {
    installManagedProviderBootstrap(
      payload: KeyedAccountSession | undefined,
      context: SignInContext = {},
    ) {
      // Comes before the install, so that it deals with repairs begun under the earlier session
      // and not with one that the new session starts.
      repairs.abandon();
      // A missing payload is installed as an empty object; the call isn't skipped.
      return keys.install(payload ?? {}, context);
    },

    clearManagedProviderCredentials() {
      repairs.abandon();
      keys.clear();
    },

    onManagedCredentials: keys.onManagedCredentials,
    hasSignedOut: keys.hasSignedOut,
    isOfAnotherAccount: keys.isOfAnotherAccount,
    awaitManagedAccount: keys.awaitManagedAccount,
    getManagedProviderCredential: keys.getManagedProviderCredential,
    getManagedProviderPollingContext: keys.getManagedProviderPollingContext,
    /** The same for a request that can wait until a token that has run out is renewed. */
    awaitManagedSignIn: async () => requireSignIn(await keys.lastingSignIn()),
    repairManagedProviderCredentials: repairs.repairManagedProviderCredentials,
    requireAgentDataConsent: createAgreementCheck(keys, repairTimeoutMs),
  };
}

/** The credentials that the whole process shares. */
export const {
  onManagedCredentials,
  installManagedProviderBootstrap,
  clearManagedProviderCredentials,
  hasSignedOut,
  isOfAnotherAccount,
  awaitManagedAccount,
  getManagedProviderCredential,
  getManagedProviderPollingContext,
  awaitManagedSignIn,
  requireAgentDataConsent,
  repairManagedProviderCredentials,
} = createManagedProviderCredentials();
