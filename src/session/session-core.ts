import { loadedEmptyAccount } from './account-record.ts';
import type { SignInUser } from './hosted-sign-in.ts';
import { createSessionRefresh } from './refresh-session.ts';
import type { SessionDependencies } from './session-dependencies.ts';
import { noAccount } from './session-state.ts';
import {
  forgetVerifiedSession,
  readVerifiedSession,
  type VerifiedSession,
} from './verified-session.ts';
import { createWindowAccount } from './window-account.ts';

export type SessionCore = ReturnType<typeof createSessionCore>;

/** Loads, remembers and forgets the account of the window. */
export function createSessionCore(dependencies: SessionDependencies) {
  const { signIn, restoreLocalAccount } = dependencies;
  const account = createWindowAccount(dependencies);
  const { store, steps } = account;
  const { refreshSession, renewToken } = createSessionRefresh(dependencies, account);

  /** Opens a stored session before the account service has answered. */
  async function restore(
    { uid, session, agentDataConsent }: VerifiedSession,
    isLatest: () => boolean,
  ) {
    if (restoreLocalAccount) {
      const answer = await restoreLocalAccount(uid).catch(() => undefined);
      if (!answer?.restored || !isLatest()) return false;
    }
    account.giveTo(uid);
    store.setState({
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
    resetSession: account.reset,
    refreshSession,
    renewToken,

    async acceptSignInReport(user: SignInUser | null) {
      performance.mark('morlavex:firebase-restored');
      store.setState({ firebaseUser: user });
      if (user && user.uid === account.userId()) return refreshSession({ silent: true });

      const cleared = account.userId() || !user ? account.reset() : undefined;
      const isLatest = steps.begin();
      store.setState({ ...noAccount, phase: 'checking_session' });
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
      if (remembered) restore(remembered, steps.begin());
      return remembered?.uid;
    },

    /**
     * Called when another page has changed the stored session. If that has signed out or switched to
     * another account, this page follows.
     */
    async followOtherPages(userIdAtStart: string | undefined) {
      const remembered = readVerifiedSession();
      const expected =
        account.userId() ?? signIn.getCurrentSignInUser()?.uid ?? userIdAtStart ?? remembered?.uid;
      if (remembered && remembered.uid === expected) return;
      const cleared = account.reset();
      const isLatest = steps.begin();
      await cleared;
      // The sign-in service reports only a change of user. Where the other page has lost the account
      // without signing out, no report comes, so this page asks for the account itself.
      await signIn.ensureSignInReady().catch(() => {});
      if (isLatest()) await refreshSession();
    },

    verifiedUserId: account.userId,

    /** Makes all running steps ignore their results. */
    abandonSteps: () => void steps.begin(),
  };
}
