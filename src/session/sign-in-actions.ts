import type { AccountSession, ManagedProvider } from '../../shared/account-session.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import type { BrowserAuthPayload } from '../../shared/page-bridge.ts';
import { createSteps } from '../../shared/steps.ts';
import { forgetAccount } from '../backend/kept-for-account.ts';
import type { SessionCore } from './session-core.ts';
import type { SessionDependencies } from './session-dependencies.ts';
import { isAccountReady } from './session-state.ts';

export interface BrowserSignInSettings {
  websiteBaseUrl: string;
  returnScheme: string;
}

/** The sign-in screen shows this text unchanged. */
export const GOOGLE_NEEDS_APPLICATION =
  'Signing in with Google needs the Morlavex desktop application. Use your email and password here.';

/** The actions for signing in and out. */
export function createSignInActions(
  { store, resetSession, refreshSession, verifiedUserId }: SessionCore,
  { signIn, cloud }: SessionDependencies,
  { websiteBaseUrl, returnScheme }: BrowserSignInSettings,
  hasWayBack: boolean,
) {
  const { getState, setState } = store;
  const attempts = createSteps();
  /** The last used sign-in link, since the shell may deliver the same one twice. */
  let usedLink: string | undefined;
  /**
   * Saves everything that only the current account can save. Answers false when the account has to stay.
   */
  let prepareSignOut: (() => Promise<boolean>) | undefined;

  /** Runs one sign-in. The shell forgets the previous account first. */
  async function attempt(fallback: string, enter: () => Promise<unknown>, staysBusy = false) {
    const isNewest = attempts.begin();
    setState({ isBusy: true, error: null });
    try {
      await resetSession();
      await enter();
      if (!staysBusy && isNewest()) setState({ isBusy: false });
    } catch (failure) {
      usedLink = undefined;
      if (!isNewest()) return;
      setState({ isBusy: false });
      if (isAccountReady(getState())) return;
      setState({ phase: 'signed_out', error: messageOf(failure) || fallback });
      if ((failure as Failure).code !== 'auth/network-request-failed') return;
      const trouble = await cloud.findConnectionTrouble().catch(() => undefined);
      if (trouble && isNewest()) setState({ error: trouble });
    }
  }

  async function follow({ customToken, idToken }: BrowserAuthPayload) {
    if (prepareSignOut && !(await prepareSignOut())) {
      usedLink = undefined;
      return;
    }
    if (customToken) {
      setState({ phase: 'authenticating' });
      // The refresh after the sign-in ends the busy state.
      await attempt(
        'Desktop sign-in failed',
        () => {
          setState({ phase: 'authenticating' });
          return signIn.signInCustomToken(customToken);
        },
        true,
      );
    } else if (idToken) {
      await resetSession();
      await refreshSession({ idToken });
    }
  }

  function putProvider(answer: AccountSession): ManagedProvider | undefined {
    const { session } = getState();
    setState({
      session: session ? { ...session, managedProvider: answer.managedProvider } : answer,
    });
    return answer.managedProvider;
  }

  return {
    putProvider,

    signInBrowser: () =>
      attempt('Google sign-in failed', async () => {
        // The links of the website's sign-in open the desktop application, which a browser page can't
        // receive.
        if (!hasWayBack) throw new Failure(GOOGLE_NEEDS_APPLICATION);
        setState({ phase: 'authenticating' });
        const scheme = encodeURIComponent(returnScheme);
        return cloud.openExternal(
          `${websiteBaseUrl}/login?source=desktop&provider=google&returnScheme=${scheme}`,
        );
      }),

    signInEmail: (email: string, password: string) =>
      attempt('Email sign-in failed', () =>
        signIn.signInEmail(email.trim().toLowerCase(), password),
      ),

    signUpEmail: (email: string, password: string) =>
      attempt('Account creation failed', () =>
        signIn.createAccount(email.trim().toLowerCase(), password),
      ),

    /**
     * Handles a sign-in link from the browser. Any web page can open such a link and so sign a person in
     * to a stranger's account, where their work would be visible. Nothing in the link shows that it
     * answers a sign-in from here, so the person always has to confirm the account.
     */
    async acceptBrowserAuth(payload: BrowserAuthPayload) {
      const customToken = payload.customToken?.trim();
      const idToken = payload.idToken?.trim();
      const link = customToken || idToken;
      if (!link || link === usedLink) return;
      usedLink = link;
      const request = customToken ? { customToken } : { idToken };
      const account = customToken ? await signIn.ownerOf(customToken) : null;
      setState({ offeredSignIn: { link: request, account } });
    },

    async decideOfferedSignIn(isWanted: boolean) {
      const { offeredSignIn } = getState();
      setState({ offeredSignIn: null });
      if (isWanted && offeredSignIn) await follow(offeredSignIn.link);
      else usedLink = undefined;
    },

    /**
     * Registers a function that runs before the account is signed out, until the returned function is
     * called.
     */
    beforeLeaving(prepare: () => Promise<boolean>) {
      prepareSignOut = prepare;
      return () => {
        if (prepareSignOut === prepare) prepareSignOut = undefined;
      };
    },

    /** Called when the person has read the error and chooses another way to sign in. */
    forgetError: () => setState({ error: null }),

    async signOut() {
      // Without an open canvas, the session has ended by itself: the same person may come back to
      // unfinished work.
      const isLeavingCanvas = prepareSignOut !== undefined;
      if (prepareSignOut && !(await prepareSignOut())) return;
      attempts.begin();
      usedLink = undefined;
      const cleared = resetSession();
      if (isLeavingCanvas) forgetAccount();
      setState({ isBusy: true });
      await cleared;
      try {
        await signIn.signOut();
        setState({ phase: 'signed_out', error: null });
      } catch (failure) {
        setState({ phase: 'backend_error', error: messageOf(failure) });
        throw failure;
      } finally {
        setState({ isBusy: false });
      }
    },

    async refreshAccess() {
      try {
        if (!signIn.getCurrentSignInUser()) await signIn.ensureSignInReady();
      } catch (failure) {
        setState({ phase: 'backend_error', error: messageOf(failure) || 'Sign-in failed' });
        return;
      }
      await refreshSession();
    },

    async retryManagedProvider(): Promise<ManagedProvider | undefined> {
      const userId = verifiedUserId();
      try {
        const idToken = await signIn.getSignInIdToken();
        if (!idToken) throw new Failure('Sign in to prepare Morly.');
        const answer = await cloud.ensureManagedProvider(idToken);
        return userId === verifiedUserId() ? putProvider(answer) : undefined;
      } catch (failure) {
        const error = messageOf(failure) || 'Morly is temporarily unavailable';
        const managedProvider = {
          status: 'temporarily_unavailable',
          error,
          retryAfterMs: 5000,
        } as const;
        if (getState().session && userId === verifiedUserId()) putProvider({ managedProvider });
        return undefined;
      }
    },
  };
}
