import { createStore } from 'zustand/vanilla';
import type { AccountSession } from '../../shared/account-session.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import { loadedEmptyAccount, readAccountRecord } from './account-record.ts';
import type { AuthBackendClient } from './auth-backend-client.ts';
import { isAuthSessionError } from './auth-errors.ts';
import type { SignInUser } from './hosted-sign-in.ts';
import { initialState, isAccountReady, noAccount, type SessionState } from './session-state.ts';
import type { SignInClient } from './sign-in-client.ts';
import {
  forgetVerifiedSession,
  readVerifiedSession,
  rememberVerifiedSession,
  type VerifiedSession,
} from './verified-session.ts';

export interface SessionDependencies {
  signIn: SignInClient;
  cloud: AuthBackendClient;
  /**
   * Makes a remembered user the shell's active account, when the shell remembers the same one.
   * Absent in a browser, where the page's own memory is enough.
   */
  restoreLocalAccount?(firebaseUid: string): Promise<{ restored: boolean }>;
  /** Hears of every account that the account service has confirmed. */
  onAccount?(userId: string, email: string): void;
}

export type SessionCore = ReturnType<typeof createSessionCore>;

/**
 * The account of the window: loading it, remembering it and letting it go.
 *
 * Steps overlap. Each takes a number when it starts and applies its result only while no newer step
 * has started.
 */
export function createSessionCore({
  signIn,
  cloud,
  restoreLocalAccount,
  onAccount,
}: SessionDependencies) {
  const store = createStore<SessionState>(() => ({
    ...initialState,
    firebaseUser: signIn.getCurrentSignInUser(),
  }));
  const { getState, setState } = store;

  let latestStep = 0;
  let runningRefresh: number | undefined;
  /** The refresh that the user waits for, while it runs. */
  let awaitedRefresh: number | undefined;
  let verifiedUserId: string | undefined;
  let exchangedToken: string | undefined;

  function startStep() {
    const step = ++latestStep;
    return () => step === latestStep;
  }

  /** Never fails: a shell that can't be reached holds no credentials worth waiting for. */
  const clearCredentials = () => cloud.clearManagedCredentials().catch(() => {});

  function dropAccount(phase: SessionState['phase'], error = getState().error) {
    verifiedUserId = undefined;
    forgetVerifiedSession();
    setState({ ...noAccount, phase, error });
  }

  /** Lets the account go, here at once and in the shell when the answer resolves. */
  function resetSession() {
    startStep();
    dropAccount('checking_session');
    return clearCredentials();
  }

  async function refreshSession({ idToken, silent = false }: RefreshOptions = {}) {
    // Whoever waits for the refresh that this one overtakes now waits for this one.
    const isSilent = silent && awaitedRefresh !== latestStep;
    const isLatest = startStep();
    const giveUp = (error: string) => {
      if (!isSilent) setState({ phase: 'backend_error', error });
    };

    if (!signIn.isConfigured) return giveUp('Firebase is not configured');
    const user = signIn.getCurrentSignInUser();
    setState({ firebaseUser: user });
    if (!cloud.isConfigured()) return giveUp('APP_BACKEND_BASE_URL is not configured');
    runningRefresh = latestStep;
    if (!isSilent) {
      awaitedRefresh = latestStep;
      setState({ phase: 'checking_session', isBusy: true, error: null });
    }

    try {
      if (idToken && !user) {
        throw new Failure('Sign in before completing desktop authentication.', { statusCode: 401 });
      }
      const token = idToken ?? (user && (await signIn.getSignInIdToken()));
      if (!isLatest()) return;
      if (!token) return dropAccount('signed_out', null);
      const session = await cloud.exchangeFirebaseToken(token);
      if (!user || session.user?.firebaseUid !== user.uid) {
        throw new Failure('Desktop authentication account does not match the signed-in account.', {
          statusCode: 401,
        });
      }
      if (isLatest()) acceptAccount(user.uid, session, token, isLatest);
    } catch (failure) {
      console.error('The account could not be loaded:', failure);
      if (isLatest()) acceptFailure(failure, isSilent);
    } finally {
      if (isLatest()) runningRefresh = undefined;
      if (!isSilent && isLatest()) {
        awaitedRefresh = undefined;
        setState({ isBusy: false });
      }
    }
  }

  function acceptAccount(
    userId: string,
    session: AccountSession,
    token: string,
    isLatest: () => boolean,
  ) {
    const answer = readAccountRecord(session.entitlement);
    const isWithoutUsage = Object.keys(answer.usage).length === 0;
    // What was last known is shown until the newer figures come, and when they don't.
    const entitlement =
      isWithoutUsage && userId === verifiedUserId
        ? { ...answer, usage: getState().entitlement.usage }
        : answer;
    verifiedUserId = userId;
    exchangedToken = token;
    rememberVerifiedSession(userId, session.user);
    setState({ session, entitlement, isConfirmed: true, phase: 'account_ready', error: null });
    if (isWithoutUsage) loadUsage(token, isLatest);
    onAccount?.(userId, signIn.getCurrentSignInUser()?.email ?? '');
  }

  async function loadUsage(token: string, isLatest: () => boolean) {
    try {
      const entitlement = readAccountRecord(await cloud.getEntitlement(token));
      if (isLatest()) setState({ entitlement });
    } catch (failure) {
      if (!isLatest()) return;
      const error = messageOf(failure) || 'Failed to load account usage';
      if (!isAuthSessionError(failure)) return setState({ error });
      dropAccount('signed_out', error);
      clearCredentials();
    }
  }

  function acceptFailure(failure: unknown, isSilent: boolean) {
    const error = messageOf(failure) || 'No reason was given';
    const isRejected = isAuthSessionError(failure);
    if (!isRejected) {
      if (isSilent) return setState({ error });
      // An account that can't be reached right now is no reason to take an open canvas away.
      if (isAccountReady(getState())) return setState({ phase: 'account_ready', error });
    }
    dropAccount('backend_error', error);
    if (isRejected) clearCredentials();
  }

  /** Opens a remembered session before the account service has answered. */
  async function restore({ uid, session }: VerifiedSession, isLatest: () => boolean) {
    if (restoreLocalAccount) {
      const answer = await restoreLocalAccount(uid).catch(() => undefined);
      if (!answer?.restored || !isLatest()) return false;
    }
    verifiedUserId = uid;
    setState({
      session: { user: session.user },
      entitlement: loadedEmptyAccount,
      phase: 'account_ready',
      error: null,
      isBusy: false,
    });
    return true;
  }

  return {
    store,
    resetSession,
    refreshSession,

    async acceptSignInReport(user: SignInUser | null) {
      performance.mark('morlavex:firebase-restored');
      setState({ firebaseUser: user });
      if (user && user.uid === verifiedUserId) return refreshSession({ silent: true });

      const cleared = verifiedUserId || !user ? resetSession() : undefined;
      const isLatest = startStep();
      setState({ ...noAccount, phase: 'checking_session' });
      await cleared;
      if (!isLatest()) return;
      const remembered =
        user && !signIn.hasDevelopmentAccount ? readVerifiedSession(user.uid) : undefined;
      const isRestored = remembered ? await restore(remembered, isLatest) : false;
      if (!isLatest()) return;
      if (!user) forgetVerifiedSession();
      await refreshSession({ silent: isRestored });
    },

    /** Opens the remembered session at once, without waiting for the sign-in service either. */
    restoreAtStart() {
      const remembered = restoreLocalAccount && readVerifiedSession();
      if (remembered) restore(remembered, startStep());
      return remembered?.uid;
    },

    /** Another page of this origin has changed the remembered session. */
    followOtherPages(userIdAtStart: string | undefined) {
      const remembered = readVerifiedSession();
      const expected =
        verifiedUserId ?? signIn.getCurrentSignInUser()?.uid ?? userIdAtStart ?? remembered?.uid;
      if (!remembered || remembered.uid !== expected) resetSession();
    },

    /**
     * Shell and backend hold the last exchanged token, which must not run out in a long session. After
     * a start without a connection this also brings the first exchange.
     */
    async renewToken() {
      if (!verifiedUserId || runningRefresh === latestStep) return;
      const token = await signIn.getLastingIdToken(5 * 60_000).catch(() => null);
      if (token && verifiedUserId && token !== exchangedToken)
        await refreshSession({ silent: true });
    },

    verifiedUserId: () => verifiedUserId,

    /** Whatever is still under way applies nothing any more. */
    abandonSteps: () => void startStep(),
  };
}

interface RefreshOptions {
  /** A token from the browser, in place of the signed-in user's own. */
  idToken?: string;
  /** Leaves phase and busy state alone, and keeps the account unless it is refused. */
  silent?: boolean;
}
