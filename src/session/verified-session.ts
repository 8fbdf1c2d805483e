import type { AccountUser } from '../../shared/account-session.ts';
import { readStored } from '../backend/read-stored.ts';

export const VERIFIED_SESSION_KEY = 'morlavex.verifiedSession.v1';
const LIFETIME = 30 * 24 * 60 * 60 * 1000;

/** The last session that the account service has confirmed. The next start opens the canvas with it. */
export interface VerifiedSession {
  uid: string;
  verifiedAt: number;
  session: { user: AccountUser };
  /** The person's decision on the assistant, as the account service last knew it. */
  agentDataConsent?: Record<string, unknown>;
}

/**
 * Reads the stored session, if it is still valid. If a user's id is given, a session that isn't valid
 * for that user is deleted.
 */
export function readVerifiedSession(forUserId?: string): VerifiedSession | undefined {
  try {
    const record = readStored<VerifiedSession>(VERIFIED_SESSION_KEY);
    const userId = forUserId ?? record?.uid;
    if (typeof userId !== 'string' || !userId) return undefined;
    if (record && holdsFor(record, userId)) return record;
    localStorage.removeItem(VERIFIED_SESSION_KEY);
  } catch {
    // Without storage, there is no stored session.
  }
  return undefined;
}

export function rememberVerifiedSession(
  uid: string,
  { firebaseUid, id, email }: AccountUser = {},
  agentDataConsent?: Record<string, unknown>,
) {
  const record: VerifiedSession = {
    uid,
    verifiedAt: Date.now(),
    session: { user: { firebaseUid, id, email } },
    agentDataConsent,
  };
  try {
    localStorage.setItem(VERIFIED_SESSION_KEY, JSON.stringify(record));
  } catch {
    // Without storage, the next start waits for the account service.
  }
}

export function forgetVerifiedSession() {
  try {
    localStorage.removeItem(VERIFIED_SESSION_KEY);
  } catch {
    // Without storage, there is nothing to delete.
  }
}

function holdsFor({ uid, verifiedAt, session }: VerifiedSession, userId: string) {
  const age = Date.now() - verifiedAt;
  return (
    uid === userId &&
    session?.user?.firebaseUid === userId &&
    Number.isFinite(verifiedAt) &&
    age >= 0 &&
    age < LIFETIME
  );
}
