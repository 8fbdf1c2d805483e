/** The purposes for which the account service issues a key of its own. */
export type ManagedScope = 'chat' | 'media' | 'reve';

/** A signed-in account as the page knows it: everything but the managed keys. */
export interface AccountSession {
  user?: AccountUser;
  entitlement?: unknown;
  managedProvider?: ManagedProvider;
  onboarding?: unknown;
  [field: string]: unknown;
}

export interface AccountUser {
  /** The user's id at the sign-in service. */
  firebaseUid?: string;
  /** The account's id at the account service. */
  id?: string;
  email?: string;
  displayName?: string;
  name?: string;
  photoURL?: string;
}

/** How far the gateway to the managed models is. */
export interface ManagedProvider {
  status?: ManagedProviderStatus;
  baseUrl?: string;
  userId?: string;
  managedModels?: string[];
  error?: string;
  retryAfterMs?: number;
  [field: string]: unknown;
}

export type ManagedProviderStatus =
  'ready' | 'provisioning' | 'repairing' | 'temporarily_unavailable' | 'reauthentication_required';
