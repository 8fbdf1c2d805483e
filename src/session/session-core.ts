import { createStore } from 'zustand/vanilla';
import type { AccountSession } from '../../shared/account-session.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import { forgetOtherAccounts } from '../backend/kept-for-account.ts';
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
   * Makes the remembered user the shell's active account, if the shell remembers the same one. Missing
   * in a browser, which needs no shell for that.
   */
  restoreLocalAccount?(firebaseUid: string): Promise<{ restored: boolean }>;
  /** Called for each account that the account service has confirmed. */
  onAccount?(userId: string, email: string): void;
}

export type SessionCore = ReturnType<typeof createSessionCore>;

/**
 * Loads, remembers and forgets the account of the window. Several steps may run at the same time. Each
 * gets a number when it starts, and its result counts only while no newer step has started.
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
  /** The step of the refresh that the person is waiting for. */
  let awaitedRefresh: number | undefined;
  let verifiedUserId: string | undefined;
  let exchangedToken: string | undefined;

  function startStep() {
    const step = ++latestStep;
    return () => step === latestStep;
  }

  /** Never fails: a shell that can't be reached has no credentials to delete. */
  const clearCredentials = () => cloud.clearManagedCredentials().catch(() => {});

  function dropAccount(phase: SessionState['phase'], error = getState().error) {
    verifiedUserId = undefined;
    forgetVerifiedSession();
    setState({ ...noAccount, phase, error });
  }

  /** Forgets the account, in this window at once and in the shell when the answer arrives. */
  function resetSession() {
    startStep();
    dropAccount('checking_session');
    return clearCredentials();
  }

  /**
   * Asks the account service, and once more with a new token when it rejects this one: a single refusal
   * must not take the canvas away. Answers which token was accepted, too.
   */
  async function askWithToken<Answer>(token: string, ask: (token: string) => Promise<Answer>) {
    try {
      return [await ask(token), token] as const;
    } catch (failure) {
      const renewed = isAuthSessionError(failure) && (await signIn.getSignInIdToken(true));
      if (!renewed) throw failure;
      return [await ask(renewed), renewed] as const;
    }
  }

  async function refreshSession({ idToken, silent = false }: RefreshOptions = {}) {
    // If this refresh replaces one that the person is waiting for, the person now waits for this one.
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
      const current = idToken ?? (user && (await signIn.getSignInIdToken()));
      if (!isLatest()) return;
      if (!current) return dropAccount('signed_out', null);
      const [session, token] = await askWithToken(current, cloud.exchangeFirebaseToken);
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
    // Without new figures, the last known usage stays visible.
    const entitlement =
      isWithoutUsage && userId === verifiedUserId
        ? { ...answer, usage: getState().entitlement.usage }
        : answer;
    forgetOtherAccounts(userId);
    verifiedUserId = userId;
    exchangedToken = token;
    rememberVerifiedSession(userId, session.user, entitlement.agentDataConsent);
    setState({ session, entitlement, isConfirmed: true, phase: 'account_ready', error: null });
    if (isWithoutUsage) loadUsage(token, isLatest);
    onAccount?.(userId, signIn.getCurrentSignInUser()?.email ?? '');
  }

  async function loadUsage(token: string, isLatest: () => boolean) {
    try {
      const [answer] = await askWithToken(token, cloud.getEntitlement);
      if (!isLatest()) return;
      const entitlement = readAccountRecord(answer);
      setState({ entitlement });
      const { session, firebaseUser } = getState();
      if (firebaseUser) {
        rememberVerifiedSession(firebaseUser.uid, session?.user, entitlement.agentDataConsent);
      }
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
      // If the account can't be reached at the moment, the open canvas stays.
      if (isAccountReady(getState())) return setState({ phase: 'account_ready', error });
    }
    dropAccount('backend_error', error);
    if (isRejected) clearCredentials();
  }

  /** Opens a stored session before the account service has answered. */
  async function restore(
    { uid, session, agentDataConsent }: VerifiedSession,
    isLatest: () => boolean,
  ) {
    if (restoreLocalAccount) {
      const answer = await restoreLocalAccount(uid).catch(() => undefined);
      if (!answer?.restored || !isLatest()) return false;
    }
    forgetOtherAccounts(uid);
    verifiedUserId = uid;
    setState({
      session: { user: session.user },
      entitlement: { ...loadedEmptyAccount, agentDataConsent },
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

    /** Opens the stored session at once, without waiting for the sign-in service. */
    restoreAtStart() {
      const remembered = restoreLocalAccount && readVerifiedSession();
      if (remembered) restore(remembered, startStep());
      return remembered?.uid;
    },

    /**
     * Called when another page has changed the stored session. If that has signed out or switched to
     * another account, this page follows.
     */
    followOtherPages(userIdAtStart: string | undefined) {
      const remembered = readVerifiedSession();
      const expected =
        verifiedUserId ?? signIn.getCurrentSignInUser()?.uid ?? userIdAtStart ?? remembered?.uid;
      if (!remembered || remembered.uid !== expected) resetSession();
    },

    /**
     * Renews the token that the shell and the backend use before it expires. After a start without a
     * connection, this is also the first exchange.
     */
    async renewToken() {
      if (!verifiedUserId || runningRefresh === latestStep) return;
      const token = await signIn.getLastingIdToken(5 * 60_000).catch(() => null);
      if (token && verifiedUserId && token !== exchangedToken)
        await refreshSession({ silent: true });
    },

    verifiedUserId: () => verifiedUserId,

    /** Makes all running steps ignore their results. */
    abandonSteps: () => void startStep(),
  };
}

interface RefreshOptions {
  /** A token from the browser, used in place of the signed-in user's own. */
  idToken?: string;
  /** Refreshes without showing progress. The account is kept unless the service rejects it. */
  silent?: boolean;
}
