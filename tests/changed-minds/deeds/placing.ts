import { copyMadeFrom, listCards, nameOf, type Round } from '../memory.ts';
import type { Deed } from './deed.ts';

const MOST_CARDS = 7;

/** Notes the cards that came with it. Their models were chosen by nobody here. */
async function takeIn(round: Round, before: readonly string[]) {
  round.isShapeChosen = true;
  const added = (await listCards(round)).filter(({ id }) => !before.includes(id));
  for (const { id } of added) {
    round.made.push(id);
    round.foreign.add(id);
  }
  return added.map(({ id }) => nameOf(round, id)).join(' and ');
}

/** Places a finished card again: from the history, or from a blueprint that was made of it. */
export const placeAgain: Deed = {
  weight: 3,
  async act(round) {
    const { window, random, cards } = round;
    const all = await listCards(round);
    const finished = all.filter(({ id, resultUrl }) => cards.includes(id) && resultUrl);
    if (finished.length === 0 || cards.length >= MOST_CARDS) return undefined;
    const { id } = random.pick(finished);
    const way = random.pick(['placeFromHistory', 'placeBlueprint']);
    await window.call(way, id);
    const told = await takeIn(
      round,
      all.map((card) => card.id),
    );
    const copy = round.made.at(-1)!;
    copyMadeFrom(round, id, copy);
    // A blueprint keeps who has chosen the model.
    if (way === 'placeBlueprint' && !round.foreign.has(id)) round.foreign.delete(copy);
    return `places ${told} from ${nameOf(round, id)} (${way})`;
  },
};

export const placeRecipe: Deed = {
  async act(round) {
    const { window, random, cards } = round;
    if (cards.length >= MOST_CARDS) return undefined;
    const before = (await listCards(round)).map(({ id }) => id);
    const recipe = random.pick(await window.call<string[]>('listRecipes'));
    await window.call('placeRecipe', recipe);
    return `places the recipe ${recipe}: ${await takeIn(round, before)}`;
  },
};
