import { vi } from 'vitest';
import type { AccountSession } from '../../shared/account-session.ts';
import { Failure } from '../../shared/failure.ts';
import type { AuthBackendClient } from './auth-backend-client.ts';
import type { HostedSignIn, SignInUser } from './hosted-sign-in.ts';

/** A fake browser storage with window events, for the session's tests. */
export function fakeBrowser() {
  // Returned to the test, which can fill it beforehand and look into it afterwards.
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  // Enough to dispatch and hear events. Other window properties are undefined.
  vi.stubGlobal('window', new EventTarget());
  return stored;
}

export const userNamed = (name: string): SignInUser => ({
  uid: name,
  email: `${name}@example.com`,
  displayName: null,
  photoURL: null,
  metadata: {},
});

/**
 * A fake sign-in service. Every address can sign in. Like the real one, it reports only a change of
 * user.
 */
export function fakeHostedSignIn(signedIn?: string) {
  let user = signedIn ? userNamed(signedIn) : null;
  // Grows with each forced refresh: mira, then mira renewed, then mira renewed renewed. The space
  // lets the fake account service cut the user's name off again.
  let renewals = '';
  // Undefined means that nothing was reported yet. It differs from null, so that being signed out
  // is reported once at the start.
  let reported: string | null | undefined;
  const listeners: ((user: SignInUser | null) => void)[] = [];

  function report() {
    const uid = user?.uid ?? null;
    if (uid === reported) return;
    reported = uid;
    for (const listener of listeners) listener(user);
  }

  async function enter(name: string) {
    user = userNamed(name);
    report();
    return user;
  }

  return {
    get currentUser() {
      return user;
    },
    onUserChange(listener) {
      listeners.push(listener);
      // Runs after the registering code has finished. A listener added after the current user was
      // reported hears nothing until the user changes.
      queueMicrotask(report);
    },
    persist: async () => {},
    settled: async () => {},
    enterWithEmail: vi.fn((email: string) => enter(email.split('@')[0]!)),
    createAccount: (email) => enter(email.split('@')[0]!),
    enterWithToken: vi.fn((token: string) => enter(token.replace('token-of-', ''))),
    ownerOf: async (token) => `${token.replace('token-of-', '')}@example.com`,
    signOut: async () => {
      user = null;
      report();
    },
    async idToken(forceRefresh) {
      if (forceRefresh) renewals += ' renewed';
      return user && user.uid + renewals;
    },
    tokenExpiry: async () => user && Date.now() + 3_600_000,
  } satisfies HostedSignIn;
}

/**
 * Holds 3 images where getEntitlement answers 1, so a test can tell which answer was used.
 */
export const accountOf = (uid: string): AccountSession => ({
  user: { firebaseUid: uid, id: `account-${uid}`, email: `${uid}@example.com` },
  entitlement: { managedModels: ['nano'], usage: { images: 3 } },
});

/** A fake account service. Tests replace single operations to make them fail. */
export const fakeCloud = () =>
  ({
    isConfigured: vi.fn(() => true),
    findConnectionTrouble: vi.fn(async (): Promise<string | undefined> => undefined),
    exchangeFirebaseToken: vi.fn(async (token: string) => accountOf(token.split(' ')[0]!)),
    getEntitlement: vi.fn(async () => ({ usage: { images: 1 } })),
    ensureManagedProvider: vi.fn(
      async (): Promise<AccountSession> => ({
        managedProvider: { status: 'ready' },
      }),
    ),
    clearManagedCredentials: vi.fn(async () => ({ success: true })),
    transcribeVoice: vi.fn(async () => ({ text: 'A fox' })),
    openExternal: vi.fn(async () => ({ success: true })),
    setAgentDataConsent: vi.fn(async () => ({ accepted: true })),
    recordOnboardingProgress: vi.fn(async () => ({})),
    sendFeedback: vi.fn(async () => ({ success: true })),
  }) satisfies AuthBackendClient;

/**
 * Status 502 doesn't count as a rejected account for isAuthSessionError, whereas the 401 of the
 * next failure does.
 */
export const offline = new Failure('Failed to reach auth backend at http://x: refused', {
  statusCode: 502,
});
export const refused = new Failure('Managed model authorization failed', { statusCode: 401 });
