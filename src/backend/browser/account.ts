import type { ManagedScope } from '../../../shared/account-session.ts';
import type { ProjectAccount, RememberedAccount } from '../../../shared/library-documents.ts';

/** The signed-in account of a page in a browser. In the desktop application, the shell knows it. */
interface BrowserAccount {
  current(): ProjectAccount | undefined;
  /** All accounts that have signed in with this browser. */
  known(): readonly RememberedAccount[];
  idToken(): Promise<string | null>;
  /** Fetches keys for the managed models from the account service into the managed session. */
  ensureManagedProvider(idToken: string, repairScope?: ManagedScope): Promise<unknown>;
}

let account: BrowserAccount = {
  current: () => undefined,
  known: () => [],
  idToken: async () => null,
  ensureManagedProvider: async () => {},
};

export const browserAccount = () => account;

/** Called by the session, because this folder can't import it. */
export function setBrowserAccount(known: BrowserAccount) {
  account = known;
}
