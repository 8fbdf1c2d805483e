/*
 * Compares a node's order with what was chosen and puts the differences into sentences. The model,
 * the settings and the cut of reference clips are described independently; parts with nothing to
 * say are dropped and the rest is joined in that order. The texts are computed from the arguments
 * and the model catalog, and no state is kept here.
 */
import type { SettingOf } from '../../shared/generation-settings.ts';
import { findCatalogModel } from '../../shared/models/model-settings.ts';
import { feedFrom } from '../../shared/models/node-feed.ts';
import {
  checkOrder,
  formatValue,
  getInheritedSettings,
  nameSetting,
  type Order,
  SETTING_LABELS,
} from '../../shared/models/orders.ts';
import { cutsReferenceClips, LONGEST_REFERENCE_CLIP } from '../../shared/models/video-choices.ts';
import type { NodeChoice } from '../../shared/workflow-node.ts';
import { whyUnusable } from './model-trouble.ts';
import { describePayer } from './payers.ts';
import { uniqueModelName } from './provider-labels.ts';

/**
 * What a node's panel says while its order differs from what was chosen: why, and who pays if that has
 * changed. Empty if nothing differs.
 */
export const describeReplacements = (
  order: Order,
  choice: NodeChoice = {},
  activeModelIds: ReadonlySet<string>,
) =>
  [
    describeModel(order, choice, activeModelIds),
    ...describeSettings(order, choice),
    describeCut(order),
  ]
    .filter(Boolean)
    .join(' ');

function describeModel(
  { modelId, feed = feedFrom([]) }: Order,
  { modelId: chosenId }: NodeChoice,
  activeModelIds: ReadonlySet<string>,
) {
  const now = findCatalogModel(modelId);
  if (!now) return undefined;
  if (!chosenId) {
    // Nothing can take its place.
    const trouble = whyUnusable(now, feed, activeModelIds);
    return trouble && `${now.name} ${trouble}.`;
  }
  const chosen = findCatalogModel(chosenId);
  // Compares catalog entries, not ids, so a different id that leads to the same entry ends here
  // too.
  if (chosen === now) return `The fast mode of ${now.name} takes no references.`;
  const name = uniqueModelName(now, chosen ? [chosen] : []);
  // The payer is left out only if the provider stays the same. If the chosen model is gone from
  // the catalog, its provider is undefined and the payer is named.
  const payer = chosen?.provider === now.provider ? '' : describePayer(now);
  // Undefined for a usable model as well as for a missing one, which is why the condition below
  // also checks `chosen`.
  const trouble = chosen && whyUnusable(chosen, feed, activeModelIds);
  // A node that is being made keeps its model until then.
  const sentences =
    chosen && !trouble
      ? [`${name} makes this one.`, payer, `${uniqueModelName(chosen, [now])} makes the next.`]
      : [
          chosen ? `${chosen.name} ${trouble}.` : 'The model of this node is no longer there.',
          `${name} takes its place.`,
          payer,
        ];
  return sentences.filter(Boolean).join(' ');
}

function describeSettings(order: Order, { settings = {}, unchosen = [] }: NodeChoice): string[] {
  // A node keeps settings that have no effect on its order.
  const { aspectRatio, resolution, videoDuration } = order.settings ?? {};
  // Choices win over the values in the order. If the order has a resolution and the choice names
  // only an aspect ratio, both are checked.
  const asked = { aspectRatio, resolution, videoDuration, ...settings };
  const given = getSettingsFromInputs(order);
  // Settings listed in `unchosen` were not picked, so no sentence about them is due.
  const names = (Object.keys(asked) as SettingOf[]).filter((name) => !unchosen.includes(name));
  // Tries each setting alone in the order, so that a complaint can be traced to it; complaints
  // about other settings are skipped. One without a replacement is also skipped if the setting has
  // no effect and the inputs determine it anyway.
  const changes = names.flatMap((name) => {
    const chosen = asked[name] ?? undefined;
    return checkOrder({ ...order, settings: { ...order.settings, [name]: chosen } })
      .filter(
        ({ what, instead, hasNoEffect }) =>
          what === name && (instead || !hasNoEffect || !given.includes(name)),
      )
      .map(({ instead }) => ({ name, chosen, instead }));
  });
  // With a replacement the text names the old and the new value; without one it says that there is
  // nothing to choose.
  const replaced = changes.filter(({ instead }) => instead !== undefined);
  const lacking = changes.filter(({ instead }) => instead === undefined);
  const model = findCatalogModel(order.modelId);
  const sentences: string[] = [];
  // Two replaced settings share one pair of sentences: “doesn’t take the A and the B here. They
  // are C and D now.” Both lists come from `replaced`, so their values stay in the same order.
  if (replaced.length > 0) {
    const chosen = replaced.map((one) => `the ${nameSetting(one.name, one.chosen)}`);
    const now = replaced.map((one) => formatValue(one.name, one.instead, model?.id));
    sentences.push(
      `${model?.name} doesn’t take ${list.format(chosen)} here.`,
      `${now.length === 1 ? 'It is' : 'They are'} ${list.format(now)} now.`,
    );
  }
  if (lacking.length > 0) {
    const names = lacking.map(({ name }) => SETTING_LABELS[name]);
    sentences.push(`${model?.name} has no ${either.format(names)} to choose here.`);
  }
  return sentences;
}

/**
 * Gives false if nothing is cut, which the filter in `describeReplacements` removes.
 */
const describeCut = ({ type, modelId, feed = feedFrom([]) }: Order) =>
  type === 'Video' &&
  cutsReferenceClips(modelId, feed) &&
  `Of a reference clip, ${findCatalogModel(modelId)?.name} sees only the first ${LONGEST_REFERENCE_CLIP} seconds.`;

/** The settings that the inputs determine. A clip has the shape of its frames. */
const getSettingsFromInputs = (order: Order): SettingOf[] => {
  const { type, feed = feedFrom([]) } = order;
  // In the mode `reference` the inputs don't set the shape, so the aspect ratio remains a choice.
  // The same holds for a video without inputs.
  const hasFrames = type === 'Video' && feed.inputs.length > 0 && feed.mode !== 'reference';
  return [...getInheritedSettings(order), ...(hasFrames ? (['aspectRatio'] as const) : [])];
};

/**
 * Joins with “and”, the default: “A, B, and C”. The next one joins with “or”.
 */
const list = new Intl.ListFormat('en');
const either = new Intl.ListFormat('en', { type: 'disjunction' });
