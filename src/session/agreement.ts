import { Failure } from '../../shared/failure.ts';
import { authBackendClient, getSignInIdToken, session } from './index.ts';

const AGENT_DATA_POLICY_VERSION = '2026-07-25';
/** The event that is sent when the agreement changes, also by the settings. */
const AGREEMENT_EVENT = 'agent-data-consent-changed';

/** The agreement as it was changed here, since the account was last loaded. */
let latest: Record<string, unknown> | undefined;
globalThis.window?.addEventListener(AGREEMENT_EVENT, (event) => {
  latest = (event as CustomEvent).detail;
});
session.store.subscribe(({ firebaseUser }, before) => {
  if (firebaseUser?.uid !== before.firebaseUser?.uid) latest = undefined;
});

/**
 * Whether the person has agreed. Until the account has loaded, the last known decision counts. Without
 * one the answer is yes, since the backend checks it again.
 */
export function hasAgreed() {
  const { isConfirmed, entitlement } = session.store.getState();
  const decision = latest ?? entitlement.agentDataConsent;
  return decision ? decision.accepted === true : !isConfirmed;
}

export const acceptAgreement = () => saveAgreement(true, 'Sign in to continue.');

/** Saves the person's decision. `notSignedIn` is the error message for people without an account. */
export async function saveAgreement(accepted: boolean, notSignedIn: string) {
  const idToken = await getSignInIdToken();
  if (!idToken) throw new Failure(notSignedIn);
  const detail = await authBackendClient.setAgentDataConsent(
    idToken,
    accepted,
    AGENT_DATA_POLICY_VERSION,
  );
  window.dispatchEvent(new CustomEvent(AGREEMENT_EVENT, { detail }));
}
