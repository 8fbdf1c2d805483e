import type { SignInSettings } from './page-bridge.ts';

/**
 * The settings of the hosted sign-in service, from the shell's environment or from the page's
 * build.
 */
export const readSignInSettings = (env: Record<string, string | undefined>): SignInSettings => ({
  apiKey: env.APP_SIGN_IN_API_KEY ?? '',
  authDomain: env.APP_SIGN_IN_AUTH_DOMAIN ?? '',
  projectId: env.APP_SIGN_IN_PROJECT_ID ?? '',
  appId: env.APP_SIGN_IN_APP_ID ?? '',
  messagingSenderId: env.APP_SIGN_IN_MESSAGING_SENDER_ID ?? '',
  storageBucket: env.APP_SIGN_IN_STORAGE_BUCKET ?? '',
  serviceUrl: env.APP_SIGN_IN_SERVICE_URL || undefined,
});
