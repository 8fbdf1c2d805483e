import { listOf } from '../../shared/fields.ts';
import { readStored } from '../backend/read-stored.ts';
import type { SignInUser } from './hosted-sign-in.ts';

const KEY = 'morlavex.localAccounts.v1';

/** An account that has signed in on this device. */
export interface LocalAccount {
  id: string;
  email: string;
  displayName: string;
  photoURL: string;
  lastSeenAt: string;
}

export const listLocalAccounts = () =>
  listOf<LocalAccount>(readStored(KEY)).filter((entry) => typeof entry?.id === 'string');

/** Puts the user at the start of the list of accounts. */
export function rememberLocalAccount(user: SignInUser) {
  const account: LocalAccount = {
    id: user.uid,
    email: user.email ?? '',
    displayName: user.displayName ?? '',
    photoURL: user.photoURL ?? '',
    lastSeenAt: new Date().toISOString(),
  };
  const others = listLocalAccounts().filter(({ id }) => id !== account.id);
  localStorage.setItem(KEY, JSON.stringify([account, ...others]));
}
