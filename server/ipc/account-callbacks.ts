import type { AccountUser } from '../../shared/account-session.ts';
import { messageOf } from '../../shared/failure.ts';
import type { ProjectAccount } from '../../shared/library-documents.ts';
import { rememberWorkflowAccount } from '../services/library/workflow-accounts.ts';
import type { SessionHolder } from './held-session.ts';
import { accountOf, type LocalAccountCache } from './local-account-cache.ts';

interface Dependencies {
  session: SessionHolder;
  workflowsDir: string;
  cache: LocalAccountCache;
  traceStartup: (stage: string) => void;
}

/** Keeps track of the signed-in account, whose projects can be opened. */
export function createAccountCallbacks({
  session,
  workflowsDir,
  cache,
  traceStartup,
}: Dependencies) {
  /**
   * Makes the account the active one and remembers it for sharing projects. If remembering fails, for
   * example because the disk is full, the person is signed in anyway.
   */
  function activate(account: ProjectAccount) {
    session.change({ account });
    try {
      rememberWorkflowAccount(workflowsDir, account);
    } catch (error) {
      console.error('[Auth] The account could not be remembered:', messageOf(error));
    }
  }

  return {
    getActiveAccount: () => session.current.account,

    onAuthenticatedAccount(user: AccountUser = {}) {
      traceStartup('online-account-verified');
      const account = accountOf(user, user.firebaseUid || user.id);
      if (!account) return;
      activate(account);
      try {
        cache.save(user);
      } catch (error) {
        console.error('[Auth] Local account cache unavailable:', messageOf(error));
      }
    },

    onRestoreLocalAccount(firebaseUid: string) {
      session.change({ account: undefined });
      const account = cache.restore(firebaseUid);
      if (!account) return { restored: false };
      activate(account);
      traceStartup('local-account-restored');
      return { restored: true };
    },

    onClearAuthenticatedAccount() {
      session.change({ account: undefined });
      cache.clear();
    },
  };
}
