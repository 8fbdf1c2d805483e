import { useStore } from 'zustand';
import { session } from '../../session/index.ts';

export type ManagedState = 'ready' | 'provisioning' | 'repairing' | 'unavailable';

/** How far the account's own models are. */
export const useManagedState = (): ManagedState =>
  useStore(session.store, ({ session: account }) => {
    const status = account?.managedProvider?.status;
    return status === 'ready' || status === 'provisioning' || status === 'repairing'
      ? status
      : 'unavailable';
  });
