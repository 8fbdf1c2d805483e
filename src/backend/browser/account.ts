import type { ManagedScope } from '../../../shared/account-session.ts';
import type { ProjectAccount, RememberedAccount } from '../../../shared/library-documents.ts';

/** Who uses the page in a browser, where no shell knows it. */
export interface BrowserAccount {
  current(): ProjectAccount | undefined;
  /** Everybody who has signed in with this browser. */
  known(): readonly RememberedAccount[];
  idToken(): Promise<string | null>;
  /** Asks the account service for keys to the managed models; their new ones are held afterwards. */
  ensureManagedProvider(idToken: string, repairScope?: ManagedScope): Promise<unknown>;
}

let account: BrowserAccount = {
  current: () => undefined,
  known: () => [],
  idToken: async () => null,
  ensureManagedProvider: async () => {},
};

export const browserAccount = () => account;

/** The session stands above this folder, and tells it who is there. */
export function tellBrowserAccount(known: BrowserAccount) {
  account = known;
}
