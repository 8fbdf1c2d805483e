/** The account service's answer to a sign-in, without the credentials, which stay in the shell. */
export interface AccountSession {
  user?: AccountUser;
  entitlement?: unknown;
  managedProvider?: ManagedProvider;
  onboarding?: unknown;
  [field: string]: unknown;
}

export interface AccountUser {
  /** The user's id at the sign-in service. */
  firebaseUid: string;
  /** The account's id at the account service. */
  id?: string;
  email?: string;
}

/** How far the gateway to the managed models is. */
export interface ManagedProvider {
  status: ManagedProviderStatus;
  error?: string;
  retryAfterMs?: number;
  [field: string]: unknown;
}

export type ManagedProviderStatus =
  'ready' | 'provisioning' | 'repairing' | 'temporarily_unavailable' | 'reauthentication_required';
