import { randomUUID } from 'node:crypto';
import type { ManagedScope } from '../../../../shared/account-session.ts';
import { Failure } from '../../../../shared/failure.ts';
import type { AccountKeys, KeyedAccountSession, ManagedCredential } from './account-keys.ts';
import {
  askAccountService,
  reauthenticationRequired,
  type SignInContext,
} from './account-service.ts';

/** Requests new keys after the gateway has refused the old ones. */
export function createKeyRepairs(keys: AccountKeys, patienceMs: number) {
  let repairs = new Map<ManagedScope, Promise<ManagedCredential>>();

  return {
    /** Ignores the answers of running repairs, because the user has signed out or in again. */
    abandon() {
      repairs = new Map();
    },

    /**
     * Requests a new key. Calls for the same scope share one request. Requests for different scopes run
     * one after the other, since each answer contains the keys of all scopes, and an older answer would
     * restore a key that was just replaced.
     */
    repairManagedProviderCredentials({
      scope = 'chat',
      ...given
    }: SignInContext & { scope?: ManagedScope } = {}): Promise<ManagedCredential> {
      const running = repairs;
      const sameScope = running.get(scope);
      if (sameScope) return sameScope;

      const isAbandoned = () => running !== repairs;
      const repair = Promise.allSettled(running.values()).then(async () => {
        if (!keys.signInContext(given).idToken) await keys.awaitManagedAccount();
        const context = await keys.lastingSignIn(given);
        if (!isAbandoned()) {
          const payload = await requestRepair(scope, context, patienceMs);
          if (!isAbandoned()) keys.install(payload, context);
        }
        return keys.getManagedProviderCredential(scope);
      });
      running.set(scope, repair);
      const forget = () => running.delete(scope);
      repair.then(forget, forget);
      return repair;
    },
  };
}

async function requestRepair(
  scope: ManagedScope,
  context: Required<SignInContext>,
  patienceMs: number,
) {
  if (!context.idToken || !context.backendBaseUrl) {
    throw reauthenticationRequired('Managed model credentials require Firebase reauthentication');
  }
  const request = {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      'X-Morlavex-Repair-Managed-Key': scope,
      'X-Morlavex-Recovery-ID': randomUUID(),
    },
    body: '{}',
    signal: AbortSignal.timeout(patienceMs),
  };
  const send = () => askAccountService(context, '/managed/provider/session', request);
  const { response, body } = await send()
    .catch(send)
    .catch((cause) => {
      throw new Failure('Managed model service is temporarily unreachable. Please try again.', {
        code: 'MANAGED_PROVIDER_UNAVAILABLE',
        retryAfterMs: 1000,
        cause,
      });
    });
  if (response.ok) return body as KeyedAccountSession;
  throw new Failure(String(body.error || `Managed credential repair failed (${response.status})`), {
    code: response.status === 401 ? 'REAUTHENTICATION_REQUIRED' : 'MANAGED_PROVIDER_UNAVAILABLE',
    statusCode: response.status,
  });
}
