/*
 * These are trips there and back: something is changed and taken back, and then the panels have to
 * read as they did before. `detour` reads the panels of the round's cards, lets one random trip
 * run, reads them again and complains about differing texts. A trip that can't be made answers
 * undefined, and the comparison is skipped. Reading a panel also checks it against the wishes
 * noted in the round, so a trip has to put the round's records back together with the window.
 */
import { ALL_MODEL_IDS } from '../../../shared/providers.ts';
import { readPanels } from '../look.ts';
import {
  complain,
  copyAllWishes,
  isAtWork,
  listCards,
  nameOf,
  type Round,
  wishesFor,
} from '../memory.ts';
import { recognizeModel } from '../shown-order.ts';
import { deleteCard } from './cards.ts';
import {
  chooseModel,
  chooseOption,
  chooseSelectionModel,
  chooseThisModel,
  improve,
  pressToggle,
  write,
} from './choices.ts';
import type { Deed } from './deed.ts';
import { connect, disconnect, moveInput, parentsOf, useOtherwise, writeNote } from './inputs.ts';
import { putKeys, reload, switchOff } from './surroundings.ts';

/** Goes somewhere and comes back. Afterwards each panel has to show the same as before. */
type Detour = (round: Round) => Promise<string | undefined>;

/**
 * The pick goes by this list and ignores the weights of the deeds. Whatever should come up more
 * often stands here twice.
 */
const UNDOABLE: readonly Deed[] = [
  deleteCard,
  deleteCard,
  chooseSelectionModel,
  chooseSelectionModel,
  chooseModel,
  chooseOption,
  pressToggle,
  write,
  improve,
  connect,
  disconnect,
  moveInput,
  useOtherwise,
  writeNote,
];

/** Undo forgets the first ones of more steps. */
const MOST_STEPS = 45;

/**
 * One deed can take several steps, so this goes by the step count: from 12 steps to 14 means two
 * times undo.
 */
const changeAndUndo: Detour = async (round) => {
  const { window, random } = round;
  // Copied before the deed, which may note new wishes in the round.
  const wishes = copyAllWishes(round);
  const countSteps = () => window.call<number>('countSteps');
  const before = await countSteps();
  // Undo waits while something is made or queued.
  if (before > MOST_STEPS || (await listCards(round)).some(isAtWork)) return undefined;
  const told = await random.pick(UNDOABLE).act(round);
  if (!told) return undefined;
  await glance(round);
  while ((await countSteps()) > before) {
    // Without the error, a refused undo would leave the count as it is, and the loop would go on
    // forever.
    if (!(await window.call<boolean>('run', 'undo'))) throw new Error('Undo is not offered.');
  }
  // With the wishes of the undone deed still noted, the next look would complain that the window
  // doesn't follow them.
  round.wishes = wishes;
  return `${told}, and takes it back`;
};

/** Some people look around before they come back. */
async function glance(round: Round) {
  // Each panel opened here is also checked against the wishes, so the state halfway is tested too.
  if (round.random.chance(0.5)) await readPanels(round, round.cards);
}

const tryAnotherModel: Detour = async (round) => {
  const { seen, window, knowledge } = round;
  const own = seen.panel && recognizeModel(seen.panel.model, knowledge);
  // Starts only where the model on show is the one that was wished for. Otherwise, choosing it
  // again at the end wouldn't lead back.
  if (!own || wishesFor(round, seen.panel!.id).model !== own) return undefined;
  // A shape that nobody has chosen settles once the result is there.
  if ((await listCards(round)).some((card) => card.id === seen.panel!.id && isAtWork(card))) {
    return undefined;
  }
  // Improved words are written anew for each model.
  if (seen.panel!.words.includes('(for ')) return undefined;
  // A model that is no longer offered can't be chosen again, so there would be no way back.
  if (!(await window.listModels()).includes(own.id)) return undefined;
  const told = await chooseModel.act(round);
  if (!told) return undefined;
  await glance(round);
  // The glance may have left another card's panel open. This opens the right one and renews
  // `round.seen`.
  await readPanels(round, [seen.panel!.id]);
  return `${told}, and ${await chooseThisModel(round, own)} again`;
};

const connectForAMoment: Detour = async (round) => {
  const { seen, window, random, given } = round;
  if (!seen.panel) return undefined;
  const { id } = seen.panel;
  const before = await parentsOf(round, id);
  // An empty picture card doesn't stay connected with a clip: it takes a picture from it.
  const others = given.filter((one) => !before.includes(one) && !one.endsWith('film'));
  // Inputs that were there before are left out of the choice, as the disconnecting below would
  // take them away for good.
  const from = random.pick(others);
  if (!from) return undefined;
  await window.call('connect', from, id);
  await glance(round);
  // If the card didn't take the input, there is nothing to disconnect and nothing to compare.
  if (!(await parentsOf(round, id)).includes(from)) return undefined;
  await window.call('disconnect', from, id);
  return `connects ${nameOf(round, from)} for a moment`;
};

/**
 * Either the window alone is told about the renewed key, or the key really goes away for a while.
 * `keys` holds the full list from the start, so the last call restores it in both cases.
 */
const renewKey: Detour = async (round) => {
  const keys = [...round.keys];
  const provider = round.random.pick(keys);
  if (!provider) return undefined;
  if (round.random.chance(0.5)) await round.window.call('putKeys', keys, provider);
  else
    await putKeys(
      round,
      keys.filter((id) => id !== provider),
    );
  await glance(round);
  await putKeys(round, keys);
  return `renews the key for ${provider}`;
};

const switchOffForAMoment: Detour = async (round) => {
  // `switchOff` puts a new set into the round instead of changing the old one, so `off` still
  // holds the models to go back to.
  const { off, random } = round;
  await switchOff(
    round,
    ALL_MODEL_IDS.filter(() => random.chance(0.5)),
  );
  await glance(round);
  await switchOff(round, off);
  return 'switches models off for a moment';
};

const signInAgain: Detour = async (round) => {
  const { window } = round;
  await window.call('setAccount', 'reauthentication_required');
  await glance(round);
  await window.call('setAccount', 'ready');
  return 'signs in again';
};

const DETOURS: readonly Detour[] = [
  changeAndUndo,
  changeAndUndo,
  changeAndUndo,
  tryAnotherModel,
  connectForAMoment,
  renewKey,
  switchOffForAMoment,
  signInAgain,
  reload.act,
];

export const detour: Deed = {
  weight: 8,
  async act(round) {
    const { random, window, seen, cards } = round;
    if (!seen.panel) return undefined;
    const { id } = seen.panel;
    const before = await readPanels(round, cards);
    // Reading all cards leaves the last one open, but the detours start from the panel in
    // `round.seen`.
    await readPanels(round, [id]);
    const told = await random.pick(DETOURS)(round);
    if (!told) return undefined;
    // Reads the same list as before, even if `round.cards` has changed meanwhile.
    const after = await readPanels(round, cards);
    for (const [card, shown] of before) {
      if (after.get(card) === shown) continue;
      const change = `\n      ${shown}\n      ${after.get(card)}`;
      complain(round, 'not as before', `${nameOf(round, card)}, after somebody ${told}${change}`);
    }
    // Leaves the window with the card open that was open at the start.
    await window.call('select', [id]);
    return told;
  },
};
