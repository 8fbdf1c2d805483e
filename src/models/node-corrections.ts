import type { ModelSettings, SettingOf } from '../../shared/generation-settings.ts';
import type { CatalogModel } from '../../shared/models/model-settings.ts';
import type { NodeFeed } from '../../shared/models/node-feed.ts';
import { checkOrder, formatValue, type Order } from '../../shared/models/orders.ts';
import { MORLAVEX_PROVIDER_ID } from '../../shared/morlavex-managed-models.ts';
import { createAccountStore } from '../backend/kept-for-account.ts';
import { whyUnusable } from './model-trouble.ts';
import { labelOfProvider, uniqueModelName } from './provider-labels.ts';

/** An automatic change to a node's model or settings, without which it couldn't be generated. */
interface Correction {
  model?: { before: CatalogModel | undefined; now: CatalogModel };
  /** The chosen settings before the change. */
  settings?: ModelSettings;
}

/** The corrections that the panels of nodes have to show, by node id. */
export const useCorrections = createAccountStore<Readonly<Record<string, Correction>>>(() => ({}));

/** Adds a correction to those that the node's panel shows. The oldest values are the chosen ones. */
export const addCorrection = (nodeId: string, { model, settings }: Correction) =>
  useCorrections.setState((corrections) => {
    const told = corrections[nodeId];
    return {
      [nodeId]: { model: model ?? told?.model, settings: { ...settings, ...told?.settings } },
    };
  });

/** Removes a node's corrections when the person has seen them or has chosen another model. */
export const forgetCorrection = (nodeId: string) =>
  useCorrections.setState(
    ({ [nodeId]: _, ...others }: Readonly<Record<string, Correction>>) => others,
    true,
  );

/**
 * The reason why the model was replaced, and who pays if that has changed. Undefined if the earlier
 * model could be used again, for example because an input was disconnected.
 */
export function describeReplacement(
  { before, now }: NonNullable<Correction['model']>,
  feed: NodeFeed,
  activeModelIds: ReadonlySet<string>,
) {
  const trouble = before && whyUnusable(before, feed, activeModelIds);
  if (before && !trouble) return undefined;
  const reason = before
    ? `${before.name} ${trouble}.`
    : 'The model of this node is no longer there.';
  const change = `${uniqueModelName(now, before ? [before] : [])} takes its place.`;
  return [reason, change, before?.provider === now.provider ? '' : describePayer(now)]
    .filter(Boolean)
    .join(' ');
}

/** The reasons for the changed settings, except for those whose chosen value would work again. */
export function describeChangedSettings(order: Order, { settings = {} }: Correction) {
  const names = Object.keys(settings) as SettingOf[];
  return names
    .flatMap((name) =>
      checkOrder({ ...order, settings: { ...order.settings, [name]: settings[name] } })
        .filter(({ what, hasNoEffect }) => what === name && !hasNoEffect)
        .filter(({ instead }) => instead === order.settings?.[name]),
    )
    .map(({ what, instead, reason }) =>
      instead === undefined ? reason : `${reason} It is ${formatValue(what, instead)} now.`,
    )
    .join(' ');
}

const describePayer = ({ provider }: CatalogModel) =>
  provider === MORLAVEX_PROVIDER_ID
    ? 'Your Morlavex account pays for it.'
    : `It is charged to your own ${labelOfProvider(provider)} key.`;
