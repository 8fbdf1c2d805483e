import { Failure } from '../../../../shared/failure.ts';
import { pause } from '../../../../shared/pause.ts';
import type { AccountKeys } from './account-keys.ts';
import {
  askAccountService,
  reauthenticationRequired,
  type SignInContext,
} from './account-service.ts';

const PAUSE_BEFORE_CHECK_MS = 1000;
/** The HTTP statuses of a service that is restarting. */
const AWAY = [502, 503, 504];

interface AgentDataConsent {
  accepted: true;
  [field: string]: unknown;
}

const checkFailed = (message: string, statusCode: number, cause?: unknown) =>
  new Failure(message, { code: 'AGENT_CONSENT_CHECK_FAILED', statusCode, cause });

/**
 * Returns a function that asks whether the person has agreed to how the assistant handles data, and
 * throws when they haven't.
 */
export function createAgreementCheck(keys: AccountKeys, patienceMs: number) {
  return async function requireAgentDataConsent({
    signal,
    ...given
  }: SignInContext & { signal?: AbortSignal } = {}): Promise<AgentDataConsent> {
    signal?.throwIfAborted();
    const context = await keys.lastingSignIn(given, signal);
    if (!context.idToken || !context.backendBaseUrl) {
      throw reauthenticationRequired('Sign in again to review the Agent data agreement.', 401);
    }
    const patience = AbortSignal.timeout(patienceMs);
    const end = signal ? AbortSignal.any([signal, patience]) : patience;
    const check = () => askAccountService(context, '/me/agent-data-consent', { signal: end });
    const checkAgain = async () => {
      await pause(PAUSE_BEFORE_CHECK_MS, end);
      return check().catch((cause) => {
        signal?.throwIfAborted();
        throw checkFailed('Could not verify the Agent data agreement. Try again.', 503, cause);
      });
    };
    const first = await check().catch(() => undefined);
    // Try once more, because the assistant checks this before each step, and a short failure should
    // not end a whole run.
    const isAway = !first || AWAY.includes(first.response.status);
    const { response, body } = isAway ? await checkAgain() : first;
    signal?.throwIfAborted();
    if (!response.ok) {
      const message = body.error || 'Could not verify the Agent data agreement.';
      throw checkFailed(String(message), response.status);
    }
    if (body.accepted !== true) {
      throw new Failure('Accept the Agent Beta Data Agreement before starting a run.', {
        code: 'AGENT_DATA_CONSENT_REQUIRED',
        statusCode: 403,
      });
    }
    return { ...body, accepted: true };
  };
}
