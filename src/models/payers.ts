import { findCatalogModel, getNodeModelId } from '../../shared/models/model-settings.ts';
import { MORLAVEX_PAYS, MORLAVEX_PROVIDER_ID } from '../../shared/morlavex-managed-models.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { useProviderStatuses } from '../providers/provider-status.ts';
import { labelOfProvider } from './provider-labels.ts';

/** The person's own account at this provider that is charged. xAI has two, of which one is chosen. */
const ownAccount = (provider: string) =>
  provider === 'xai' && useProviderStatuses.getState().xai?.authMethod === 'supergrok'
    ? 'SuperGrok subscription'
    : `${labelOfProvider(provider)} key`;

/** Who pays for what a model makes. */
export const describePayer = ({ provider }: { provider: string }) =>
  provider === MORLAVEX_PROVIDER_ID
    ? MORLAVEX_PAYS
    : `It is charged to your own ${ownAccount(provider)}.`;

/** Who pays for the generation of these nodes. */
export function describePayers(nodes: readonly WorkflowNode[]) {
  const providers = new Set(
    nodes.flatMap((node) => findCatalogModel(getNodeModelId(node))?.provider ?? []),
  );
  const isManaged = providers.delete(MORLAVEX_PROVIDER_ID);
  const own = list.format([...providers].map(ownAccount));
  return [isManaged && 'Your Morlavex account pays.', own && `Charged to your own ${own}.`]
    .filter(Boolean)
    .join(' ');
}

const list = new Intl.ListFormat('en');
