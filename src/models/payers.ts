import { findCatalogModel } from '../../shared/models/model-settings.ts';
import { MORLAVEX_PAYS, MORLAVEX_PROVIDER_ID } from '../../shared/morlavex-managed-models.ts';
import { useProviderStatuses } from '../providers/provider-status.ts';
import { labelOfProvider } from './provider-labels.ts';

/** What is charged for a provider's models. For xAI there are two accounts, of which one is chosen. */
function accountOf(provider: string) {
  if (provider === MORLAVEX_PROVIDER_ID) return 'your Morlavex account';
  const isSubscribed =
    provider === 'xai' && useProviderStatuses.getState().xai?.authMethod === 'supergrok';
  return `your own ${isSubscribed ? 'SuperGrok subscription' : `${labelOfProvider(provider)} key`}`;
}

/** Who pays for what a model makes. */
export const describePayer = ({ provider }: { provider: string }) =>
  provider === MORLAVEX_PROVIDER_ID ? MORLAVEX_PAYS : `It is charged to ${accountOf(provider)}.`;

/** Who pays for what these models make. */
export function describePayers(modelIds: readonly string[]) {
  const accounts = modelIds.flatMap((id) => {
    const model = findCatalogModel(id);
    return model ? accountOf(model.provider) : [];
  });
  return accounts.length > 0 ? `Charged to ${list.format(new Set(accounts))}.` : '';
}

const list = new Intl.ListFormat('en');
