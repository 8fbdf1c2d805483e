import { useStore } from 'zustand';
import { session } from '../../session/index.ts';

export type ManagedModelsState = 'ready' | 'provisioning' | 'repairing' | 'unavailable';

/** Whether the models that belong to the account are ready. */
export const useManagedState = (): ManagedModelsState =>
  useStore(session.store, ({ session: account }) => {
    const status = account?.managedProvider?.status;
    return status === 'ready' || status === 'provisioning' || status === 'repairing'
      ? status
      : 'unavailable';
  });
