/*
 * Works out which models may be picked from two stores, the enabled models and the provider
 * statuses, and puts into words why one is missing. The hook and the plain getter pass the same
 * two inputs to `resolveActiveModelIds`, so both follow one rule, but the getter reads a snapshot
 * and doesn't follow later changes. The trouble with managed models comes from the session store
 * instead, first from the account's status and then from the phase.
 */
import { useMemo } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { ManagedProviderStatus } from '../../shared/account-session.ts';
import { session } from '../session/index.ts';
import { resolveActiveModelIds } from './active-models.ts';
import { useEnabledModelIds } from './enabled-models.ts';
import { labelOfProvider } from './provider-labels.ts';
import { useProviderStatuses, validProviderIds } from './provider-status.ts';

/** The models that may be picked in this window. */
export function useActiveModelIds(): ReadonlySet<string> {
  const enabledModels = useEnabledModelIds();
  // `useShallow` keeps the earlier selection while its contents are equal, so a status change that
  // leaves the ids alone doesn't invalidate the memo below.
  const validatedProviderIds = useProviderStatuses(useShallow(validProviderIds));
  return useMemo(
    () => resolveActiveModelIds({ enabledModels, validatedProviderIds }).activeModelIds,
    [enabledModels, validatedProviderIds],
  );
}

/** The same for whoever draws nothing. */
export const getActiveModelIds = () =>
  resolveActiveModelIds({
    enabledModels: useEnabledModelIds.getState(),
    validatedProviderIds: validProviderIds(useProviderStatuses.getState()),
  }).activeModelIds;

/** Why a model is not among the active ones, to follow its name. */
export const explainInactiveModel = ({ id, provider }: { id: string; provider: string }) =>
  useEnabledModelIds.getState().has(id)
    ? `needs your own ${labelOfProvider(provider)} key`
    : 'is switched off';

const REASONS: Record<Exclude<ManagedProviderStatus, 'ready'>, string> = {
  provisioning: 'Morlavex is preparing your models. This takes a moment.',
  repairing: 'Morlavex is preparing your models again. This takes a moment.',
  temporarily_unavailable: 'The Morlavex models don’t answer right now. Trying again by itself.',
  reauthentication_required: 'Sign in again to use the Morlavex models.',
};

/** Why the managed models can't generate yet; nothing when they can. */
export const useManagedModelsTrouble = () =>
  useStore(session.store, ({ phase, session: account }) => {
    const status = account?.managedProvider?.status;
    if (status === 'ready') return undefined;
    // A status that has no entry in the table at run time reads as temporarily unavailable.
    if (status) return REASONS[status] ?? REASONS.temporarily_unavailable;
    // Without a status, the account counts as having no models only once its phase is ready.
    return phase === 'account_ready'
      ? 'Your account has no Morlavex models.'
      : 'Connecting to your account.';
  });
