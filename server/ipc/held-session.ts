import type { ProjectAccount } from '../../shared/library-documents.ts';
import type { ManagedProviderBootstrap } from '../services/providers/managed-account/account-keys.ts';
import { installManagedProviderBootstrap } from '../services/providers/managed-provider-credentials.ts';

/** The signed-in session. The shell keeps a copy for the next process, in case this one crashes. */
export interface HeldSession {
  cloudBaseUrl?: string;
  account?: ProjectAccount;
  managed?: ManagedProviderBootstrap;
  /** Whether the page is ready for outside agents that work on its canvas. */
  isCanvasReady?: boolean;
}

export type SessionHolder = ReturnType<typeof createSessionHolder>;

/** Stores the session, and passes every change to `hold`, which keeps a copy in the shell. */
export function createSessionHolder(hold: (session: HeldSession) => void = () => {}) {
  const current: HeldSession = {};
  return {
    current: current as Readonly<HeldSession>,
    change(part: HeldSession) {
      Object.assign(current, part);
      hold(current);
    },
    resume(earlier: HeldSession) {
      Object.assign(current, earlier);
      const { managed } = earlier;
      if (managed) installManagedProviderBootstrap(managed.payload, managed.context);
    },
  };
}
