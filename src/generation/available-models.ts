import { useMemo } from 'react';
import { useStore } from 'zustand';
import type { ManagedProviderStatus } from '../../shared/account-session.ts';
import { session } from '../session/index.ts';
import { resolveActiveModelIds } from './active-models.ts';
import { useEnabledModelIds } from './enabled-models.ts';
import { useProviderStatuses, validProviderIds } from './provider-status.ts';

/** The models that may be picked in this window. */
export function useActiveModelIds(): ReadonlySet<string> {
  const enabledModels = useEnabledModelIds();
  const statuses = useProviderStatuses();
  return useMemo(
    () =>
      resolveActiveModelIds({ enabledModels, validatedProviderIds: validProviderIds(statuses) })
        .activeModelIds,
    [enabledModels, statuses],
  );
}

const REASONS: Record<Exclude<ManagedProviderStatus, 'ready'>, string> = {
  provisioning: 'Morlavex is preparing your models. This takes a moment.',
  repairing: 'Morlavex is preparing your models again. This takes a moment.',
  temporarily_unavailable: 'The Morlavex models don’t answer right now. Trying again by itself.',
  reauthentication_required: 'Sign in again to use the Morlavex models.',
};

/** Why the managed models can't generate yet; nothing when they can. */
export const useManagedModelsTrouble = () =>
  useStore(session.store, ({ session: account }) => {
    const status = account?.managedProvider?.status;
    if (status === 'ready') return undefined;
    return status ? REASONS[status] : 'Connecting to your account.';
  });
