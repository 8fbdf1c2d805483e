/*
 * Builds a signed-in state in the test's own process. A new account gets an id token from the
 * account service, exchanges it for a session, and that session is installed as the managed
 * provider credentials. These belong to the module and not to the returned object, so `close` must
 * run before another test expects to be signed out.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startCloud } from '../../sandbox/cloud/server.ts';
import { startGateway } from '../../sandbox/gateway/server.ts';
import type { KeyedAccountSession } from '../../server/services/providers/managed-account/account-keys.ts';
import {
  clearManagedProviderCredentials,
  installManagedProviderBootstrap,
} from '../../server/services/providers/managed-provider-credentials.ts';

/** Starts the account service and the model gateway, and signs an account in as the shell does. */
export async function startSignedInSandbox() {
  const dataDir = mkdtempSync(join(tmpdir(), 'signed-in-'));
  const gateway = await startGateway({ dataDir });
  // The gateway has to run first, because the account service is given its address.
  const cloud = await startCloud({ dataDir, gatewayUrl: gateway.url });

  // The status isn't checked, so a refusal comes back as its JSON, typed as if it were the answer.
  async function post<Answer>(path: string, token: string, body: object) {
    const headers = { Authorization: `Bearer ${token}` };
    const request = { method: 'POST', headers, body: JSON.stringify(body) };
    return (await fetch(cloud.url + path, request)).json() as Promise<Answer>;
  }
  const account = { email: 'ada@example.com', password: 'secret-password' };
  // The host name is just the first part of a path on the local account service.
  const signUp = '/identitytoolkit.googleapis.com/v1/accounts:signUp';
  const { idToken } = await post<{ idToken: string }>(signUp, '', account);
  const session = await post<KeyedAccountSession>('/managed/provider/session', idToken, {});
  installManagedProviderBootstrap(session, { idToken, backendBaseUrl: cloud.url });

  return {
    gateway,
    idToken,
    answerAgreement: (accepted: boolean) =>
      post('/me/agent-data-consent', idToken, { accepted, policyVersion: '1' }),
    async close() {
      clearManagedProviderCredentials();
      await cloud.close();
      await gateway.close();
      rmSync(dataDir, { recursive: true, maxRetries: 5 });
    },
  };
}
