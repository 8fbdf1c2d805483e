import { createHmac } from 'node:crypto';
import { type Area, type Call, Refusal } from '../http/call.ts';
import { startLoopbackServer } from '../http/loopback-server.ts';
import { openAccountFile } from './account-file.ts';
import { accountService, callerOf } from './account-service.ts';
import { type Accounts, createAccounts } from './accounts.ts';
import { hostedSignIn, PROJECT_ID } from './hosted-sign-in.ts';
import { gatewayKey } from './managed-access.ts';
import { mediaRelay } from './media-relay.ts';
import { signInPage } from './sign-in-page.ts';

export interface CloudOptions {
  /** The port to listen on; 0 lets the system choose. */
  port?: number;
  /** The folder that holds the accounts. Several servers may share it. */
  dataDir: string;
  /** The address of the model gateway. Without it there are no managed models. */
  gatewayUrl?: string;
  /** The address of the sign-in web page, when another server provides it. */
  websiteUrl?: string;
  /** How old new accounts pretend to be, to test what only older accounts see. */
  ageAtSignUpMs?: number;
}

/**
 * Stands in for the maker's cloud: hosted sign-in, sign-in web page and account service.
 * `POST /sandbox/faults` makes a route misbehave (see `../http/faults.ts`), and
 * `POST /sandbox/account` with `{ email, disabled, endSessions, ageMs }` acts on one account.
 */
export async function startCloud({
  port = 0,
  dataDir,
  gatewayUrl,
  websiteUrl,
  ageAtSignUpMs,
}: CloudOptions) {
  const file = openAccountFile(dataDir);
  const accounts = createAccounts(file, ageAtSignUpMs);
  // Derived from the saved secret, so that it is the same after a restart: the window stores its
  // sign-in under it.
  const pageKey = createHmac('sha256', file.secret).update('page').digest('base64url');
  const mediaKey = (call: Call) =>
    accounts.edit(callerOf(accounts, call).uid, (account) => gatewayKey(account, 'media'));
  const areas = [
    hostedSignIn(accounts),
    signInPage(accounts),
    accountService(accounts, gatewayUrl),
    ...(gatewayUrl ? [mediaRelay(gatewayUrl, mediaKey)] : []),
    accountControls(accounts),
  ];
  const { url, close } = await startLoopbackServer(port, areas, pageKey);
  const settings: Record<string, string> = {
    APP_BACKEND_BASE_URL: url,
    APP_WEBSITE_BASE_URL: websiteUrl ?? url,
    APP_SIGN_IN_SERVICE_URL: url,
    APP_SIGN_IN_API_KEY: pageKey,
    APP_SIGN_IN_AUTH_DOMAIN: '127.0.0.1',
    APP_SIGN_IN_PROJECT_ID: PROJECT_ID,
    APP_SIGN_IN_APP_ID: 'sandbox',
    APP_SIGN_IN_MESSAGING_SENDER_ID: 'sandbox',
  };
  return { url, close, settings };
}

const accountControls = (accounts: Accounts): Area => ({
  routes: {
    'POST /sandbox/account': async (call) => {
      const { email, disabled, endSessions, ageMs } = await call.json();
      const account = accounts.findByEmail(String(email));
      if (!account) throw new Refusal(404, 'Account not found');
      return accounts.edit(account.uid, (stored) => {
        if (typeof disabled === 'boolean') stored.disabled = disabled;
        if (endSessions === true) stored.session += 1;
        if (typeof ageMs === 'number') stored.createdAt = Date.now() - ageMs;
        return { email: stored.email, disabled: stored.disabled };
      });
    },
  },
});
