import {
  MORLAVEX_MANAGED_MEDIA_MODELS,
  MORLAVEX_PROVIDER_ID,
} from '../../shared/morlavex-managed-models.ts';
import { IMAGE_MODELS, VIDEO_MODELS } from '../../shared/providers.ts';
import { useProviderStatuses, validProviderIds } from '../providers/provider-status.ts';
import { useEnabledModelIds } from './enabled-models.ts';

/** The ids of the usable models: enabled ones that are managed or whose provider has a valid key. */
export function resolveActiveModelIds({
  enabledModels,
  validatedProviderIds,
  managedModels = MORLAVEX_MANAGED_MEDIA_MODELS,
  managedProviderStatus,
}: {
  enabledModels: ReadonlySet<string>;
  validatedProviderIds: readonly string[];
  managedModels?: readonly { id: string }[];
  managedProviderStatus?: string;
}) {
  const managedModelIds = managedModels.map(({ id }) => id).filter((id) => enabledModels.has(id));
  const ownModelIds = [...IMAGE_MODELS, ...VIDEO_MODELS]
    .filter(({ provider }) => provider !== MORLAVEX_PROVIDER_ID)
    .filter(({ id, provider }) => enabledModels.has(id) && validatedProviderIds.includes(provider))
    .map(({ id }) => id);
  return {
    activeModelIds: new Set([...managedModelIds, ...ownModelIds]),
    managedModelIds,
    managedReady: managedProviderStatus === 'ready',
  };
}

/** The ids of the models that the person can use now. Components read them with `useActiveModelIds`. */
export const getActiveModelIds = (): ReadonlySet<string> =>
  resolveActiveModelIds({
    enabledModels: useEnabledModelIds.getState(),
    validatedProviderIds: validProviderIds(useProviderStatuses.getState()),
  }).activeModelIds;

/** Calls the listener whenever other models can be used. */
export function watchActiveModelIds(listener: () => void) {
  const read = () => [...getActiveModelIds()].join();
  let known = read();
  const look = () => {
    const now = read();
    if (now === known) return;
    known = now;
    listener();
  };
  useEnabledModelIds.subscribe(look);
  useProviderStatuses.subscribe(look);
}
