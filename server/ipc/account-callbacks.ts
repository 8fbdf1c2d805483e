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

/** Knows whose projects are opened: those of the account that signed in last, or nobody's. */
export function createAccountCallbacks({
  session,
  workflowsDir,
  cache,
  traceStartup,
}: Dependencies) {
  /** The list of accounts only serves to share projects: a full disk or a busy folder locks nobody out. */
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
