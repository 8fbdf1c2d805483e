import { create } from 'zustand';
import type { CatalogModel } from '../../shared/models/model-settings.ts';
import type { NodeFeed } from '../../shared/models/node-feed.ts';
import { refuseInputs } from '../../shared/models/orders.ts';
import { MORLAVEX_PROVIDER_ID } from '../../shared/morlavex-managed-models.ts';
import { useEnabledModelIds } from './enabled-models.ts';
import { labelOfProvider, nameAmong } from './provider-labels.ts';

interface Replacement {
  before: CatalogModel | undefined;
  now: CatalogModel;
}

/** By node, the model that took the place of another. */
export const useReplacedModels = create<Readonly<Record<string, Replacement>>>(() => ({}));

export const tellOfReplacement = (nodeId: string, replacement: Replacement) =>
  useReplacedModels.setState({ [nodeId]: replacement });

/** Once the person has seen it, or chosen another model. */
export const forgetReplacement = (nodeId: string) =>
  useReplacedModels.setState(
    ({ [nodeId]: _, ...others }: Readonly<Record<string, Replacement>>) => others,
    true,
  );

/**
 * Why the model gave way, and who pays now when that is another account. Nothing once it could be
 * used again: what kept it away may have been disconnected.
 */
export function describeReplacement(
  { before, now }: Replacement,
  feed: NodeFeed,
  activeModelIds: ReadonlySet<string>,
) {
  const trouble = before && whyNot(before, feed, activeModelIds);
  if (before && !trouble) return undefined;
  const reason = before
    ? `${before.name} ${trouble}.`
    : 'The model of this node is no longer there.';
  const change = `${nameAmong(now, before ? [before] : [])} takes its place.`;
  return [reason, change, before?.provider === now.provider ? '' : whoPays(now)]
    .filter(Boolean)
    .join(' ');
}

const whoPays = ({ provider }: CatalogModel) =>
  provider === MORLAVEX_PROVIDER_ID
    ? 'Your Morlavex account pays for it.'
    : `It is charged to your own ${labelOfProvider(provider)} key.`;

function whyNot(model: CatalogModel, feed: NodeFeed, activeModelIds: ReadonlySet<string>) {
  const trouble = refuseInputs(model, feed);
  if (trouble) return trouble;
  if (activeModelIds.has(model.id)) return undefined;
  return useEnabledModelIds.getState().has(model.id)
    ? `needs your own ${labelOfProvider(model.provider)} key`
    : 'is switched off';
}
