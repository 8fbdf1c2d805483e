/*
 * Builds the page's single session when it is first imported, from the page settings and the
 * presence of window.morlavex. That object decides between the shell and the web client, and
 * whether local accounts can be restored through the shell. Without it, the browser backend is
 * also told how to find the current account, its token and its models. The sign-in client and the
 * account client are created first because both that registration and the session use them.
 */
import { report } from '../analytics/report.ts';
import { setBrowserAccount } from '../backend/browser/account.ts';
import { readDevelopmentAccount } from '../backend/development-account.ts';
import { pageSettings } from '../backend/page-settings.ts';
import { callShell } from '../backend/shell.ts';
import { createShellAuthClient, createWebAuthClient } from './auth-backend-client.ts';
import { connectHostedSignIn } from './hosted-sign-in.ts';
import { listLocalAccounts } from './local-accounts.ts';
import { createSession } from './session.ts';
import { createSignInClient } from './sign-in-client.ts';
import { readVerifiedSession } from './verified-session.ts';

export type { AccountSession, ManagedProvider } from '../../shared/account-session.ts';
export type { AccountRecord } from './account-record.ts';
export { isAuthSessionError, unwrapAuthError } from './auth-errors.ts';
export type { SignInUser } from './hosted-sign-in.ts';
export { type LocalAccount, listLocalAccounts } from './local-accounts.ts';
export { USAGE_EVENT } from './session.ts';

const { signIn: signInSettings, cloudBaseUrl, hasDevelopmentAccount } = pageSettings;

/**
 * Without complete sign-in settings, connectHostedSignIn gives undefined, and the client has to
 * work without the hosted service.
 */
const signIn = createSignInClient(
  connectHostedSignIn(signInSettings),
  hasDevelopmentAccount ? readDevelopmentAccount : undefined,
);

/**
 * Taken off their object, so these two functions must not depend on this.
 */
export const { getSignInIdToken, getCurrentSignInUser } = signIn;

export const authBackendClient = window.morlavex
  ? createShellAuthClient(cloudBaseUrl)
  : createWebAuthClient(cloudBaseUrl);

if (!window.morlavex) {
  setBrowserAccount({
    current() {
      // The canvas opens before the sign-in service has answered, so the stored session is used until
      // then.
      const user = getCurrentSignInUser();
      const remembered = readVerifiedSession();
      // A signed-in user takes precedence over the remembered one. With neither, there is no
      // account.
      const id = user?.uid ?? remembered?.uid;
      if (!id) return undefined;
      const email = user?.email ?? remembered?.session.user.email ?? '';
      return { id, email, displayName: user?.displayName ?? '', photoURL: user?.photoURL ?? '' };
    },
    known: listLocalAccounts,
    // Wrapped so that arguments from the caller don't reach getSignInIdToken.
    idToken: () => getSignInIdToken(),
    ensureManagedProvider: authBackendClient.ensureManagedProvider,
  });
}

/** The session of this page. */
export const session = createSession(
  {
    signIn,
    cloud: authBackendClient,
    onAccount: (userId, email) =>
      report(({ identifyProductUser }) =>
        identifyProductUser(userId, { surface: 'desktop', userId, email }),
      ),
    ...(window.morlavex && {
      restoreLocalAccount: (firebaseUid: string) =>
        callShell('restore-local-account', { firebaseUid }),
    }),
  },
  pageSettings,
  window.morlavex?.onBrowserAuthTokenEvent,
);
