import type { AccountSession } from '../../shared/account-session.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import { readAccountRecord } from './account-record.ts';
import { isAuthSessionError } from './auth-errors.ts';
import type { SessionDependencies } from './session-dependencies.ts';
import { isAccountReady } from './session-state.ts';
import { rememberVerifiedSession } from './verified-session.ts';
import type { WindowAccount } from './window-account.ts';

interface RefreshOptions {
  /** A token from the browser, used in place of the signed-in user's own. */
  idToken?: string;
  /** Refreshes without showing progress. The account is kept unless the service rejects it. */
  silent?: boolean;
}

const never = () => false;

/** Loads the account from the account service. */
export function createSessionRefresh(
  { signIn, cloud, onAccount }: SessionDependencies,
  account: WindowAccount,
) {
  const { getState, setState } = account.store;
  /** Whether a refresh is running, and no other step has begun since. */
  let isRunning = never;
  /** Whether that refresh is one that the person is waiting for. */
  let isAwaited = never;
  let exchangedToken: string | undefined;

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
    // The sign-in service still finds out who is signed in, and will report that.
    if (silent && !signIn.hasReported()) return;
    // If this refresh replaces one that the person is waiting for, the person now waits for this one.
    const isSilent = silent && !isAwaited();
    const isLatest = account.steps.begin();
    const giveUp = (error: string) => {
      if (!isSilent) setState({ phase: 'backend_error', error });
    };

    if (!signIn.isConfigured) return giveUp('Firebase is not configured');
    const user = signIn.getCurrentSignInUser();
    setState({ firebaseUser: user });
    if (!cloud.isConfigured()) return giveUp('APP_BACKEND_BASE_URL is not configured');
    isRunning = isLatest;
    if (!isSilent) {
      isAwaited = isLatest;
      setState({ phase: 'checking_session', isBusy: true, error: null });
    }

    try {
      if (idToken && !user) {
        throw new Failure('Sign in before completing desktop authentication.', { statusCode: 401 });
      }
      const current = idToken ?? (user && (await signIn.getSignInIdToken()));
      if (!isLatest()) return;
      if (!current) return account.drop('signed_out', null);
      const [session, token] = await askWithToken(current, async (given) => {
        const answer = await cloud.exchangeFirebaseToken(given);
        if (answer.user?.firebaseUid === user?.uid) return answer;
        throw new Failure('Desktop authentication account does not match the signed-in account.', {
          statusCode: 401,
        });
      });
      if (isLatest() && user) acceptAccount(user.uid, session, token, isLatest);
    } catch (failure) {
      console.error('The account could not be loaded:', failure);
      if (isLatest()) acceptFailure(failure, isSilent);
    } finally {
      if (isLatest()) {
        isRunning = never;
        if (!isSilent) {
          isAwaited = never;
          setState({ isBusy: false });
        }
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
      isWithoutUsage && userId === account.userId()
        ? { ...answer, usage: getState().entitlement.usage }
        : answer;
    account.giveTo(userId);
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
      account.drop('signed_out', error);
      account.clearCredentials();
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
    account.drop('backend_error', error);
    if (isRejected) account.clearCredentials();
  }

  return {
    refreshSession,

    /**
     * Renews the token that the shell and the backend use before it expires. After a start without a
     * connection, this is also the first exchange.
     */
    async renewToken() {
      if (!account.userId() || isRunning()) return;
      const token = await signIn.getLastingIdToken(5 * 60_000).catch(() => null);
      if (token && account.userId() && token !== exchangedToken) {
        await refreshSession({ silent: true });
      }
    },
  };
}
