import type { AccountSession } from '../../shared/account-session.ts';
import type { BrowserAuthPayload } from '../../shared/page-bridge.ts';
import { type AccountRecord, unknownAccount } from './account-record.ts';
import type { SignInUser } from './hosted-sign-in.ts';

export type SessionPhase =
  | 'checking_session'
  | 'signed_out'
  /** The sign-in page is open in the browser, or its answer is being handled. */
  | 'authenticating'
  | 'backend_error'
  | 'account_ready';

export interface SessionState {
  phase: SessionPhase;
  firebaseUser: SignInUser | null;
  session: AccountSession | null;
  entitlement: AccountRecord;
  /** Whether the account service has confirmed the account. A remembered one is opened before that. */
  isConfirmed: boolean;
  /** The technical text of the last error. */
  error: string | null;
  isBusy: boolean;
  /** A sign-in link from the browser that waits for the person's decision, with the account it names. */
  offeredSignIn: { link: BrowserAuthPayload; account: string | null } | null;
}

export const noAccount = { session: null, entitlement: unknownAccount, isConfirmed: false };

export const initialState: SessionState = {
  ...noAccount,
  phase: 'checking_session',
  firebaseUser: null,
  error: null,
  isBusy: false,
  offeredSignIn: null,
};

/** Whether the account can be used. A loaded account stays usable while it is loaded again. */
export const isAccountReady = ({ phase, entitlement }: SessionState) =>
  phase === 'account_ready' || entitlement.isLoaded;
