import type { DevelopmentAccount } from '../../shared/contracts/shell.ts';
import { Failure, type FailureDetails } from '../../shared/failure.ts';
import { isAuthSessionError } from './auth-errors.ts';
import type { HostedSignIn, SignInUser } from './hosted-sign-in.ts';
import { rememberLocalAccount } from './local-accounts.ts';
import { runOnce, shareWhilePending } from './shared-promise.ts';

type Listener = (user: SignInUser | null) => void;

export type SignInClient = ReturnType<typeof createSignInClient>;

/** Signs users in and out, and notifies listeners about the signed-in user. */
export function createSignInClient(
  hosted: HostedSignIn | undefined,
  readDevelopmentAccount?: () => Promise<DevelopmentAccount>,
) {
  const listeners = new Set<Listener>();
  let isObserving = false;
  /** Undefined until the service has reported for the first time. */
  let lastReported: SignInUser | null | undefined;

  function configured() {
    if (!hosted) throw new Failure('Firebase is not configured');
    return hosted;
  }

  const persist = runOnce(async () => configured().persist());

  function report(user: SignInUser | null) {
    lastReported = user;
    try {
      if (user) rememberLocalAccount(user);
    } catch (failure) {
      console.warn('The account could not be remembered on this device:', failure);
    }
    for (const listener of listeners) listener(user);
  }

  async function enter(way: (hosted: HostedSignIn) => Promise<SignInUser>) {
    const client = configured();
    await persist();
    const before = client.currentUser?.uid;
    const user = await way(client);
    // The service reports only a change of user, so signing in again as the same user is reported here.
    if (user.uid === before) report(user);
    return user;
  }

  const signInEmail = (email: string, password: string) =>
    enter((client) => client.enterWithEmail(email, password));

  const signInDeveloper = shareWhilePending(async () => {
    const current = configured().currentUser;
    if (!readDevelopmentAccount) return current;
    const { email, password } = await readDevelopmentAccount();
    if (current?.email?.trim().toLowerCase() === email.trim().toLowerCase()) return current;
    if (current) await configured().signOut();
    return signInEmail(email, password);
  });

  async function ensureSignInReady() {
    const client = configured();
    await persist();
    await client.settled();
    return signInDeveloper();
  }

  return {
    isConfigured: hosted !== undefined,
    hasDevelopmentAccount: readDevelopmentAccount !== undefined,
    signInEmail,
    createAccount: (email: string, password: string) =>
      enter((client) => client.createAccount(email, password)),
    signInCustomToken: (token: string) => enter((client) => client.enterWithToken(token)),
    ensureSignInReady,

    async signOut() {
      if (!hosted) return;
      await hosted.signOut();
      await ensureSignInReady();
    },

    /** The account that a token would sign in, if the service tells. */
    ownerOf: async (token: string) => (await hosted?.ownerOf(token).catch(() => null)) ?? null,

    /** Whether it is known by now who is signed in. */
    hasReported: () => !hosted || lastReported !== undefined,

    getCurrentSignInUser: () => hosted?.currentUser ?? lastReported ?? null,

    /**
     * The user's token. Errors get a readable message, and the service's own text stays available as the
     * cause.
     */
    async getSignInIdToken(forceRefresh = false) {
      try {
        return (await hosted?.idToken(forceRefresh)) ?? null;
      } catch (cause) {
        const message = isAuthSessionError(cause)
          ? 'Your session has expired. Sign in again.'
          : "Couldn't reach the sign-in service. Check your connection and try again.";
        throw new Failure(message, { code: (cause as FailureDetails).code, cause });
      }
    },

    /** A token that is valid for at least this time. */
    async getLastingIdToken(milliseconds: number) {
      const expiry = await hosted?.tokenExpiry();
      if (!hosted || !expiry) return null;
      return hosted.idToken(expiry - Date.now() < milliseconds);
    },

    subscribeSignInUser(listener: Listener) {
      listeners.add(listener);
      if (!hosted) listener(null);
      else if (lastReported) listener(lastReported);
      if (hosted && !isObserving) {
        isObserving = true;
        hosted.onUserChange(report);
      }
      return () => void listeners.delete(listener);
    },
  };
}
