import { createStore } from 'zustand/vanilla';
import { createSteps } from '../../shared/steps.ts';
import { forgetOtherAccounts } from '../backend/kept-for-account.ts';
import type { SessionDependencies } from './session-dependencies.ts';
import { initialState, noAccount, type SessionState } from './session-state.ts';
import { forgetVerifiedSession } from './verified-session.ts';

export type WindowAccount = ReturnType<typeof createWindowAccount>;

/** The account that the window belongs to. Everything that loads or leaves it is a step. */
export function createWindowAccount({
  signIn,
  cloud,
}: Pick<SessionDependencies, 'signIn' | 'cloud'>) {
  const store = createStore<SessionState>(() => ({
    ...initialState,
    firebaseUser: signIn.getCurrentSignInUser(),
  }));
  const steps = createSteps();
  let userId: string | undefined;

  /** Never fails: a shell that can't be reached has no credentials to delete. */
  const clearCredentials = () => cloud.clearManagedCredentials().catch(() => {});

  function drop(phase: SessionState['phase'], error = store.getState().error) {
    userId = undefined;
    forgetVerifiedSession();
    store.setState({ ...noAccount, phase, error });
  }

  return {
    store,
    steps,
    clearCredentials,
    drop,

    /** Forgets the account, in this window at once and in the shell when the answer arrives. */
    reset() {
      steps.begin();
      drop('checking_session');
      return clearCredentials();
    },

    /** Gives the window to this user. What others have left there is deleted. */
    giveTo(newUserId: string) {
      forgetOtherAccounts(newUserId);
      userId = newUserId;
    },

    userId: () => userId,
  };
}
