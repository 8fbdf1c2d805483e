/*
 * Changes what lies around the cards: keys, models on offer, credit, time and the window itself.
 * `putKeys` and `switchOff` note the new state in the round, raise `surroundings` and then tell
 * the window. With a higher count, undo and redo no longer compare with moments noted before.
 */
import { ALL_MODEL_IDS } from '../../../shared/providers.ts';
import { isAtWork, listCards, type Round } from '../memory.ts';
import { recognizeModel } from '../shown-order.ts';
import { OWN_PROVIDERS } from '../window.ts';
import type { Deed } from './deed.ts';

export async function putKeys(round: Round, keys: Iterable<string>) {
  round.keys = new Set(keys);
  round.surroundings += 1;
  await round.window.call('putKeys', [...round.keys]);
}

export async function switchOff(round: Round, modelIds: Iterable<string>) {
  // The round notes what is off, but the window is told what stays on: of A, B and C with B off,
  // it gets A and C.
  round.off = new Set(modelIds);
  round.surroundings += 1;
  await round.window.call(
    'switchOn',
    ALL_MODEL_IDS.filter((id) => !round.off.has(id)),
  );
}

export const changeKeys: Deed = {
  weight: 2,
  async act(round) {
    const provider = round.random.pick(OWN_PROVIDERS);
    const others = [...round.keys].filter((id) => id !== provider);
    const isThere = round.keys.has(provider);
    // Works as a toggle: a key that is there goes, and a missing one is added.
    await putKeys(round, isThere ? others : [...others, provider]);
    return `${isThere ? 'removes' : 'adds'} the key for ${provider}`;
  },
};

export const switchModels: Deed = {
  async act(round) {
    const { random, seen, knowledge } = round;
    const current = seen.panel && recognizeModel(seen.panel.model, knowledge)?.id;
    // Anything that is off is switched on first, so the switched-off models don't pile up over the
    // story.
    if (round.off.size > 0) {
      await switchOff(round, []);
      return 'switches all models on';
    }
    const others = ALL_MODEL_IDS.filter(() => random.chance(0.2));
    // The model on show is included for certain, so the card has to react. If chance picks it as
    // well, the set keeps it once.
    await switchOff(round, [...(current ? [current] : []), ...others]);
    return `switches off ${[current, 'others'].filter(Boolean).join(' and ')}`;
  },
};

export const reload: Deed = {
  async act(round) {
    const id = round.seen.panel?.id;
    if ((await listCards(round)).some(({ status }) => status === 'loading')) return undefined;
    await round.window.reload();
    // What was noted under the old step counts isn't held against the reloaded window.
    round.moments.clear();
    round.usual.clear();
    if (id) await round.window.call('select', [id]);
    return 'reloads the window';
  },
};

/** Comes back much later. By then, nobody expects what was deleted before it was made. */
export const takeBreak: Deed = {
  weight: 2,
  async act(round) {
    const cards = await listCards(round);
    if (cards.some(isAtWork)) return undefined;
    await round.window.call('letTimePass', 10);
    round.asked.clear();
    return 'takes a break';
  },
};

export const loseCredit: Deed = {
  async act({ window, random }) {
    const hasCredit = random.chance(0.7);
    window.setCredit(hasCredit);
    return hasCredit ? 'has credit' : 'runs out of credit';
  },
};
