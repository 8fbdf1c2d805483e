/*
 * Adds, selects, copies, deletes and leafs through cards, and keeps the round's memory in step
 * with them. New cards pass through `begin`, which finds the card by the selection, renews
 * `round.seen` and then lets the deeds for writing and choosing act on it. `addCard` first checks
 * that the card starts with the person's usual model, which has to happen before `begin` may
 * choose another. Copies take over what is known of their source.
 */
import { complain, copyMadeFrom, copyWishes, nameOf, type Round, wishesFor } from '../memory.ts';
import { recognizeModel } from '../shown-order.ts';
import { chooseModel, write } from './choices.ts';
import type { Deed } from './deed.ts';

/**
 * Compared with `round.cards` before a card is added, so the given nodes take up no room.
 */
export const MOST_CARDS = 6;

/** Whoever adds a card usually writes something, and often has a model in mind. */
async function begin(round: Round) {
  const { window, random } = round;
  const [id = ''] = await window.call<string[]>('selected');
  round.made.push(id);
  // `write` and `chooseModel` act on the panel in `round.seen`. Without this look they would still
  // go by the card that was open before.
  round.seen = await window.look();
  if (random.chance(0.9)) await write.act(round);
  const choice = random.chance(0.7) && (await chooseModel.act(round));
  return choice ? `${nameOf(round, id)} and ${choice}` : nameOf(round, id);
}

/** A new card has the model that the person has chosen last, whatever others have made since. */
async function checkUsualModel(round: Round, type: string) {
  // Kept separately for “Image” and “Video”. As long as nothing has been chosen for the type,
  // there is nothing to check.
  const usual = round.usual.get(type);
  const { panel } = await round.window.look();
  if (!usual || !panel) return;
  const shown = recognizeModel(panel.model, round.knowledge);
  // Another model is accepted in two cases: the panel's notice names the usual one, or the usual
  // one is switched off. A model that isn't recognized counts as another.
  if (shown !== usual && !panel.notice.includes(usual.name) && !round.off.has(usual.id)) {
    complain(round, 'a new card has another model', `${shown?.id} in place of ${usual.id}`);
  }
}

export const addCard: Deed = {
  weight: 3,
  async act(round) {
    if (round.cards.length >= MOST_CARDS) return undefined;
    const type = round.random.pick(['Image', 'Video']);
    // The first card lands at x = 700, the sixth at 700 + 5 * 250 = 1950.
    const point = { x: 700 + round.cards.length * 250, y: 300 };
    await round.window.call('run', `add${type}`, { nodeIds: [], point });
    await checkUsualModel(round, type);
    return `adds ${type} ${await begin(round)}`;
  },
};

export const addCardFrom: Deed = {
  async act(round) {
    if (round.cards.length >= MOST_CARDS) return undefined;
    const from = round.random.pick([...round.given, ...round.cards]);
    const action = round.random.pick(['addImage', 'addVideo', 'editVideo', 'motionControl']);
    const context = { nodeIds: [from], side: 'right' };
    // Without a new card `begin` would register the one that is still selected.
    if (!(await round.window.call<boolean>('run', action, context))) return undefined;
    return `${action} behind ${nameOf(round, from)}: ${await begin(round)}`;
  },
};

export const selectCard: Deed = {
  weight: 2,
  async act(round) {
    const others = round.cards.filter((id) => id !== round.seen.panel?.id);
    if (others.length === 0) return undefined;
    const id = round.random.pick(others);
    await round.window.call('select', [id]);
    return `selects ${nameOf(round, id)}`;
  },
};

export const duplicate: Deed = {
  weight: 3,
  async act(round) {
    const { window, random, seen } = round;
    if (!seen.panel || round.cards.length >= MOST_CARDS) return undefined;
    const way = random.pick(['duplicate', 'duplicateWithResults', 'paste']);
    if (way === 'paste') await window.call('run', 'copy');
    await window.call('run', way);
    await window.call('rest');
    const [copy = ''] = await window.call<string[]>('selected');
    // The selection hasn't moved, so there is no copy to remember.
    if (copy === seen.panel.id) return undefined;
    round.made.push(copy);
    round.wishes.set(copy, copyWishes(wishesFor(round, seen.panel.id)));
    // A copy has the model of its source, so a model that came from the assistant stays marked as
    // such.
    if (round.foreign.has(seen.panel.id)) round.foreign.add(copy);
    // Only a plain “duplicate” comes without this; pasting is treated like duplicating with
    // results.
    if (way !== 'duplicate') copyMadeFrom(round, seen.panel.id, copy);
    return `makes ${nameOf(round, copy)} from it (${way})`;
  },
};

/** Deletes a card, or something that others are made from. */
export const deleteCard: Deed = {
  async act(round) {
    const id = round.random.pick([...round.given, ...round.cards]);
    await round.window.call('select', [id]);
    await round.window.call('run', 'deleteSelection');
    // The deleted node may have been an input of other cards, so none of the remembered panels is
    // relied on.
    round.panels.clear();
    return `deletes ${nameOf(round, id)}`;
  },
};

/** Looks at another result of the card. Its settings come back with it. */
export const leaf: Deed = {
  weight: 2,
  async act(round) {
    const id = round.seen.panel?.id;
    if (!id || !(await round.window.call<boolean>('hasOnCard', id, 'node-result-next'))) {
      return undefined;
    }
    await round.window.call('pressOnResult', id, 'node-result-next');
    // Forgets the choices made before, which the settings of that result have replaced.
    round.wishes.delete(id);
    return 'looks at the next result';
  },
};
