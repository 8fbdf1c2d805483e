import type { AccountUser } from '../../shared/account-session.ts';
import { messageOf } from '../../shared/failure.ts';
import type { ProjectAccount } from '../../shared/library-documents.ts';
import { rememberWorkflowAccount } from '../services/workflow-store.ts';
import { accountOf, type LocalAccountCache } from './local-account-cache.ts';

interface Dependencies {
  workflowsDir: string;
  cache: LocalAccountCache;
  traceStartup: (stage: string) => void;
}

/** Knows whose projects the shell opens: the account that signed in last, or none. */
export function createAccountCallbacks({ workflowsDir, cache, traceStartup }: Dependencies) {
  let activeAccount: ProjectAccount | undefined;

  return {
    getActiveAccount: () => activeAccount,

    onAuthenticatedAccount(user: AccountUser = {}) {
      traceStartup('online-account-verified');
      const account = accountOf(user, user.firebaseUid || user.id);
      if (!account) return;
      activeAccount = rememberWorkflowAccount(workflowsDir, account);
      try {
        cache.save(user);
      } catch (error) {
        console.error('[Auth] Local account cache unavailable:', messageOf(error));
      }
    },

    onRestoreLocalAccount(firebaseUid: string) {
      activeAccount = undefined;
      const account = cache.restore(firebaseUid);
      if (!account) return { restored: false };
      activeAccount = rememberWorkflowAccount(workflowsDir, account);
      traceStartup('local-account-restored');
      return { restored: true };
    },

    onClearAuthenticatedAccount() {
      activeAccount = undefined;
      cache.clear();
    },
  };
}
