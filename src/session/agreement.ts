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

const lastDecision = () => latest ?? session.store.getState().entitlement.agentDataConsent;

/** Whether the person has agreed, as far as is known. */
export const hasAgreed = () => lastDecision()?.accepted === true;

/**
 * Whether the assistant may be asked. Without a decision it may until the account has loaded, since the
 * backend checks again.
 */
export const mayHaveAgreed = () =>
  hasAgreed() || (!lastDecision() && !session.store.getState().isConfirmed);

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
