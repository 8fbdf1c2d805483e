/*
 * Gives components the usable models and the reason why the managed ones can't be used. Both hooks
 * read from stores, so a component renders again when the answer changes.
 */
import { useMemo } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { ManagedProviderStatus } from '../../shared/account-session.ts';
import { useProviderStatuses, validProviderIds } from '../providers/provider-status.ts';
import { session } from '../session/index.ts';
import { resolveActiveModelIds } from './active-models.ts';
import { useEnabledModelIds } from './enabled-models.ts';

/** The ids of the models that the person can use now. */
export function useActiveModelIds(): ReadonlySet<string> {
  const enabledModels = useEnabledModelIds();
  // `useShallow` keeps the previous array while the ids are equal. Without it, an equal but new
  // array would defeat the memo below and give components a new set.
  const validatedProviderIds = useProviderStatuses(useShallow(validProviderIds));
  return useMemo(
    () => resolveActiveModelIds({ enabledModels, validatedProviderIds }).activeModelIds,
    [enabledModels, validatedProviderIds],
  );
}

const REASONS: Record<Exclude<ManagedProviderStatus, 'ready'>, string> = {
  provisioning: 'Morlavex is preparing your models. This takes a moment.',
  repairing: 'Morlavex is preparing your models again. This takes a moment.',
  temporarily_unavailable: "The Morlavex models don't answer right now. Trying again by itself.",
  reauthentication_required: 'Sign in again to use the Morlavex models.',
};

/** The reason why the managed models can't be used now. Undefined if they can. */
export const useManagedModelsTrouble = () =>
  useStore(session.store, ({ session: account, isConfirmed, error }) => {
    const status = account?.managedProvider?.status;
    if (status === 'ready') return undefined;
    // A status without a sentence of its own is described as temporarily unavailable.
    if (status) return REASONS[status] ?? REASONS.temporarily_unavailable;
    // From here on there is no managed status. Only a confirmed session proves that the account
    // has no models; before that, the connection is the reason.
    if (isConfirmed) return 'Your account has no Morlavex models.';
    return error
      ? "Your account can't be reached. The Morlavex models come back with the connection."
      : 'Connecting to your account.';
  });
