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

export function listLocalAccounts(): LocalAccount[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? '[]');
    return Array.isArray(stored) ? stored.filter((entry) => typeof entry?.id === 'string') : [];
  } catch {
    return [];
  }
}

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
