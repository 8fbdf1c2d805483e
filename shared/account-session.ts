import { Failure } from './failure.ts';
import { isObject, textOf } from './fields.ts';

/** The purposes for which the account service issues separate keys. */
export type ManagedScope = 'chat' | 'media' | 'reve';

/** A signed-in account as the page knows it, without the keys for the managed models. */
export interface AccountSession {
  user?: AccountUser;
  entitlement?: unknown;
  managedProvider?: ManagedProvider;
  onboarding?: unknown;
  [field: string]: unknown;
}

/**
 * The answer to a sign-in. Throws when it names no account: networks and proxies answer with pages and objects
 * of their own, also with status 200.
 */
export function requireAccount<Session extends AccountSession>(answer: unknown): Session {
  if (isObject(answer) && isObject(answer.user) && textOf(answer.user.firebaseUid)) {
    return answer as Session;
  }
  throw unreadableAnswer();
}

export const unreadableAnswer = () =>
  new Failure('The account service gave no readable answer', {
    code: 'NETWORK_ERROR',
    statusCode: 502,
  });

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

/** The state of the account's access to the managed models. */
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
