import { Failure } from '../../shared/failure.ts';
import { authBackendClient, getSignInIdToken, session } from './index.ts';

const AGENT_DATA_POLICY_VERSION = '2026-07-25';
/** The settings tell of a change in the same way. */
export const AGREEMENT_EVENT = 'agent-data-consent-changed';

/** What was agreed to since the account was last read. */
let latest: Record<string, unknown> | undefined;
globalThis.window?.addEventListener(AGREEMENT_EVENT, (event) => {
  latest = (event as CustomEvent).detail;
});
session.store.subscribe(({ firebaseUser }, before) => {
  if (firebaseUser?.uid !== before.firebaseUser?.uid) latest = undefined;
});

/** Until the account has been read nobody is asked again: the backend asks the account service first. */
export function hasAgreed() {
  const { isConfirmed, entitlement } = session.store.getState();
  if (!latest && !isConfirmed) return true;
  return (latest ?? entitlement.agentDataConsent)?.accepted === true;
}

export const acceptAgreement = () => saveAgreement(true, 'Sign in to continue.');

/** `notSignedIn` is what the person reads who isn't. */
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
