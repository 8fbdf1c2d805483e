import type { ModelSettings, SettingOf } from '../../shared/generation-settings.ts';
import type { CatalogModel } from '../../shared/models/model-settings.ts';
import type { NodeFeed } from '../../shared/models/node-feed.ts';
import { checkOrder, formatValue, type Order } from '../../shared/models/orders.ts';
import { MORLAVEX_PROVIDER_ID } from '../../shared/morlavex-managed-models.ts';
import { createAccountStore } from '../backend/kept-for-account.ts';
import { whyNot } from './model-trouble.ts';
import { labelOfProvider, nameAmong } from './provider-labels.ts';

/** What was changed in a node so that it can be generated. */
export interface Correction {
  model?: { before: CatalogModel | undefined; now: CatalogModel };
  /** The settings that somebody had chosen, as they were. */
  settings?: ModelSettings;
}

/** By node, what its panel has to tell. */
export const useCorrections = createAccountStore<Readonly<Record<string, Correction>>>(() => ({}));

/** What was told before still holds: the panel has been open since. */
export const tellOfCorrection = (nodeId: string, { model, settings }: Correction) =>
  useCorrections.setState((corrections) => {
    const told = corrections[nodeId];
    return {
      [nodeId]: { model: model ?? told?.model, settings: { ...settings, ...told?.settings } },
    };
  });

/** Once the person has seen it, or chosen another model. */
export const forgetCorrection = (nodeId: string) =>
  useCorrections.setState(
    ({ [nodeId]: _, ...others }: Readonly<Record<string, Correction>>) => others,
    true,
  );

/**
 * Why the model gave way, and who pays now when that is another account. Nothing once it could be
 * used again: what kept it away may have been disconnected.
 */
export function describeReplacement(
  { before, now }: NonNullable<Correction['model']>,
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

/** Each setting that is still another than the person chose, unless the choice could be had again. */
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

const whoPays = ({ provider }: CatalogModel) =>
  provider === MORLAVEX_PROVIDER_ID
    ? 'Your Morlavex account pays for it.'
    : `It is charged to your own ${labelOfProvider(provider)} key.`;
