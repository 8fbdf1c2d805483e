import type { DevelopmentAccount } from '../../shared/contracts/shell.ts';
import { callShell } from './shell.ts';

/**
 * The sign-in for development. It isn't part of the settings, because other programs can read those in
 * the arguments of the page's process.
 */
export async function readDevelopmentAccount(): Promise<DevelopmentAccount> {
  if (window.morlavex) return callShell('development-account');
  // A production build doesn't contain these.
  return {
    email: import.meta.env.APP_DEVELOPMENT_EMAIL ?? '',
    password: import.meta.env.APP_DEVELOPMENT_PASSWORD ?? '',
  };
}
