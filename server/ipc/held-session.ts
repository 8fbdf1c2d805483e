import type { ProjectAccount } from '../../shared/library-documents.ts';
import {
  installManagedProviderBootstrap,
  type ManagedProviderBootstrap,
} from '../services/providers/managed-provider-credentials.ts';

/** Who is signed in, and where: known to this process alone, so its successor has to be told. */
export interface HeldSession {
  cloudBaseUrl?: string;
  account?: ProjectAccount;
  managed?: ManagedProviderBootstrap;
  /** Whether the page lets outside agents work on its canvas. */
  isCanvasReady?: boolean;
}

export type SessionHolder = ReturnType<typeof createSessionHolder>;

/** `hold` keeps each state of the session outside of this process. */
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
