/*
 * Makes choices in the open panel, or for several cards at once, and records them as wishes that
 * later orders are measured by. Both ways of choosing a single model end in `takeModel`, which
 * presses the option and updates the wish, the `foreign` mark and the usual model together. The
 * deeds start from `round.seen`, so it has to show the panel as it is now.
 */
import { findCatalogModel } from '../../../shared/models/model-settings.ts';
import { isAtWork, listCards, type Round, rememberUsual, wishesFor } from '../memory.ts';
import { isMenu, isToggle, readValue, type SeenOption } from '../seen.ts';
import { type Model, recognizeModel } from '../shown-order.ts';
import type { Deed } from './deed.ts';

const WORDS = ['A fox', 'A boat at night', 'Anna sideways', 'The same, but older'];

export const chooseModel: Deed = {
  weight: 8,
  async act(round) {
    const { window, random, seen } = round;
    if (!seen.panel) return undefined;
    const groups = await window.openModels();
    // Without groups there is no option either, and the deed ends as not possible.
    const options = groups.length > 0 ? await window.open(random.pick(groups)) : [];
    const option = random.pick(options);
    return option && takeModel(round, option);
  },
};

/** Chooses this model in the panel. Undefined if it isn't offered. */
export async function chooseThisModel(round: Round, { id, provider }: Model) {
  // Needs a panel in `round.seen`, which `takeModel` reads without a check of its own. The caller
  // has to see to that.
  const { window } = round;
  const group = `model-picker-provider-${provider}`;
  const options = (await window.openModels()).includes(group) ? await window.open(group) : [];
  // Compares provider and id together, since the same model can be offered by more than one
  // provider: provider “a” and id “b” match a test id that ends in “-a-b”.
  const option = options.find(({ testId }) => testId.endsWith(`-${provider}-${id}`));
  return option && takeModel(round, option);
}

async function takeModel(round: Round, { testId, text, mark }: SeenOption) {
  const { window, seen, knowledge } = round;
  await window.press(testId);
  await window.closeMenus();
  const name = text.replace(/REC$/, '');
  // `seen` was taken before the press, so `before` is the former model. It supplies the fields
  // that the option itself doesn't show.
  const { id, model: before } = seen.panel!;
  const model = recognizeModel({ ...before, name, mark }, knowledge);
  wishesFor(round, id).model = model;
  // From here on the model is the person's own choice, no longer the assistant's, and it becomes
  // the one expected on new cards.
  round.foreign.delete(id);
  rememberUsual(round, model);
  return `chooses ${name} (${model?.provider})`;
}

export const chooseOption: Deed = {
  weight: 8,
  async act(round) {
    const { window, random, seen } = round;
    const menus = seen.panel?.controls.filter((one) => isMenu(one) && !one.isLocked) ?? [];
    if (!seen.panel || menus.length === 0) return undefined;
    const { testId } = random.pick(menus);
    // The round notes that a shape was chosen on purpose; `change` sets the same flag when the
    // assistant does it.
    if (testId === 'node-aspect-ratio') round.isShapeChosen = true;
    const option = random.pick(await window.open(testId));
    await window.press(option.testId);
    await window.closeMenus();
    // Some models call their sizes by other names.
    const [wish] = /[\d.]+K$/.exec(option.testId) ?? [option.text];
    // A size at the end of the test id wins over the text: “-4K” gives “4K”, even if the option is
    // labelled in another way.
    wishesFor(round, seen.panel.id).settings.set(testId, wish);
    return `chooses ${option.text} for ${testId}`;
  },
};

export const pressToggle: Deed = {
  weight: 4,
  async act(round) {
    const { window, random, seen } = round;
    const toggles = seen.panel?.controls.filter(isToggle) ?? [];
    if (!seen.panel || toggles.length === 0) return undefined;
    const { testId } = random.pick(toggles);
    await window.press(testId);
    const { panel } = await window.look();
    const now = panel?.controls.find((one) => one.testId === testId);
    // A toggle that is gone after the press has no value to read, and those with “fast” in their
    // test id are left out of the wishes.
    if (now && !testId.includes('fast')) {
      wishesFor(round, seen.panel.id).settings.set(testId, readValue(now));
    }
    return `presses ${testId}`;
  },
};

export const write: Deed = {
  async act({ window, random, seen }) {
    if (!seen.panel?.isWriting) return undefined;
    const words = random.pick(WORDS);
    await window.call('write', words);
    return `writes “${words}”`;
  },
};

export const improve: Deed = {
  async act({ window, seen }) {
    if (!seen.panel?.isWriting || !seen.panel.words) return undefined;
    await window.press('node-improve-prompt');
    await window.call('rest');
    return 'improves the words';
  },
};

export const chooseSelectionModel: Deed = {
  weight: 2,
  async act(round) {
    const { window, cards, random } = round;
    if (cards.length < 2) return undefined;
    await window.call('select', cards);
    const { selection } = await window.look();
    if (!selection) return undefined;
    // An error while opening counts as an empty menu.
    const options = await window.call<SeenOption[]>('openSelectionModels').catch(() => []);
    if (options.length === 0) return undefined;
    const option = random.pick(options);
    await window.press(option.testId);
    const id = option.testId.replace('selection-model-option-', '');
    const model = findCatalogModel(id);
    // Decides which cards the choice concerns. An id that isn't in the catalog is treated as an
    // image model.
    const type = model && 'durations' in model ? 'Video' : 'Image';
    for (const card of await listCards(round)) {
      // Cards at work keep the wish they were ordered with. The usual model is remembered inside
      // the loop, so it changes only if the choice reached at least one card.
      if (card.type !== type || !cards.includes(card.id) || isAtWork(card)) continue;
      wishesFor(round, card.id).model = model;
      round.foreign.delete(card.id);
      rememberUsual(round, model);
      round.panels.delete(card.id);
    }
    return `chooses ${id} for all`;
  },
};
