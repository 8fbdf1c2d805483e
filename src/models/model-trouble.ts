import type { CatalogModel } from '../../shared/models/model-settings.ts';
import type { NodeFeed } from '../../shared/models/node-feed.ts';
import { refuseInputs } from '../../shared/models/orders.ts';
import { isMorlavexManagedMediaModel } from '../../shared/morlavex-managed-models.ts';
import { useEnabledModelIds } from './enabled-models.ts';
import { labelOfProvider } from './provider-labels.ts';

/** The reason why a model can't be used with these inputs, as the end of a sentence after its name. */
export const whyUnusable = (
  model: CatalogModel,
  feed: NodeFeed,
  activeModelIds: ReadonlySet<string>,
) => refuseInputs(model, feed) ?? whyInactive(model, activeModelIds);

/**
 * The reason why a model can't be used at all: it has no key, or the person has switched it off. Nodes that
 * have a managed model keep it even then.
 */
export function whyInactive(model: CatalogModel, activeModelIds: ReadonlySet<string>) {
  if (activeModelIds.has(model.id) || isMorlavexManagedMediaModel(model.id)) return undefined;
  return useEnabledModelIds.getState().has(model.id)
    ? `needs your own ${labelOfProvider(model.provider)} key`
    : 'is switched off';
}
