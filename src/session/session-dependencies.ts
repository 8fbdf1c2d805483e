import type { AuthBackendClient } from './auth-backend-client.ts';
import type { SignInClient } from './sign-in-client.ts';

export interface SessionDependencies {
  signIn: SignInClient;
  cloud: AuthBackendClient;
  /**
   * Makes the remembered user the shell's active account, if the shell remembers the same one. Missing
   * in a browser, which needs no shell for that.
   */
  restoreLocalAccount?(firebaseUid: string): Promise<{ restored: boolean }>;
  /** Called for each account that the account service has confirmed. */
  onAccount?(userId: string, email: string): void;
}
