/*
 * Lets the assistant change cards through its tools, and mixes that with what a person does by
 * hand. Both deeds go through `change`, which sends the patch and, if it was accepted, drops what
 * the round believed about the card. After that `askAssistant` may have cards queued by the
 * assistant, while `goOnByHand` presses Generate itself and adds a card. Expectations are set down
 * before the order goes out.
 */
import { OFFERED_IMAGE_MODELS, OFFERED_VIDEO_MODELS } from '../../../shared/providers.ts';
import type { Random } from '../../kit/random.ts';
import { isAtWork, listCards, nameOf, type Round } from '../memory.ts';
import { expectOrders, readBefore } from '../orders.ts';
import { addCard, MOST_CARDS } from './cards.ts';
import type { Deed } from './deed.ts';
import { generate } from './generating.ts';

/**
 * Both types share three patches. A video card adds four of its own, so one of 7 is picked; any
 * other type adds three image patches and picks from 6.
 */
const pickChange = (random: Random, type: string) =>
  random.pick([
    { prompt: 'A wolf' },
    { aspectRatio: random.pick(['9:16', '16:9', '1:1']) },
    { resolution: random.pick(['720p', '1080p', '1K', '2K']) },
    ...(type === 'Video'
      ? [
          { videoModel: random.pick(OFFERED_VIDEO_MODELS).id },
          { videoModel: random.pick(OFFERED_VIDEO_MODELS).id, aspectRatio: '9:16' },
          { videoDuration: random.pick([5, 8]) },
          { generateAudio: random.chance(0.5) },
        ]
      : [
          { imageModel: random.pick(OFFERED_IMAGE_MODELS).id },
          { imageModel: random.pick(OFFERED_IMAGE_MODELS).id, aspectRatio: '9:16' },
          { variationCount: random.pick([1, 2, 4]) },
        ]),
  ]);

/** Generates what has its model from the assistant, and adds a card of one's own. */
export const goOnByHand: Deed = {
  weight: 2,
  async act(round) {
    const { window, random, seen, cards } = round;
    const card = (await listCards(round)).find(({ id }) => id === seen.panel?.id);
    // Checks the room for another card at the start, because the last part of this deed adds one.
    if (!card || isAtWork(card) || cards.length >= MOST_CARDS) return undefined;
    const patch =
      card.type === 'Video'
        ? { videoModel: random.pick(OFFERED_VIDEO_MODELS).id }
        : { imageModel: random.pick(OFFERED_IMAGE_MODELS).id };
    const told = await change(round, card.id, patch);
    await window.call('select', [card.id]);
    // `generate` works from `round.seen`, which still shows the panel before the change.
    round.seen = await window.look();
    const generated = await generate.act(round);
    // `generate` may answer undefined; such parts are left out of the sentence.
    return [told, generated, await addCard.act(round)].filter(Boolean).join(', ');
  },
};

/** Lets the assistant change a card. */
async function change(round: Round, id: string, patch: object) {
  const updates = [{ target: { nodeId: id }, patch, resultHandling: 'in_place' }];
  const answer = await round.window.call<{ ok: boolean; error?: string }>(
    'callTool',
    'updateNodes',
    { updates },
  );
  // A refused patch changes nothing in the round. An accepted one voids the card's wishes, and a
  // new model marks the card as `foreign` until a person chooses one for it.
  if (answer.ok) {
    if ('aspectRatio' in patch) round.isShapeChosen = true;
    if ('imageModel' in patch || 'videoModel' in patch) round.foreign.add(id);
    round.wishes.delete(id);
    round.panels.clear();
  }
  return `lets the assistant change ${nameOf(round, id)}: ${JSON.stringify(patch)}${answer.ok ? '' : ` (${answer.error})`}`;
}

/** The assistant changes a card, and may order it, or all of them. */
export const askAssistant: Deed = {
  weight: 3,
  async act(round) {
    const { window, random, cards } = round;
    const card = random.pick((await listCards(round)).filter(({ id }) => cards.includes(id)));
    const patch = pickChange(random, card.type);
    const told = await change(round, card.id, patch);
    // A refusal is recognized by its closing bracket: the error is added in brackets, while an
    // accepted change ends with the patch, as in {"prompt":"A wolf"}. Changing that sentence in
    // `change` would break this test.
    if (told.endsWith(')') || random.chance(0.5)) return told;
    const nodeIds = random.chance(0.5) ? [card.id] : cards;
    // Both calls must come before the queueing, which alters the cards they are about.
    await readBefore(round, nodeIds);
    await expectOrders(round, nodeIds, { by: 'assistant' });
    const queued = await window.call<{ error?: string }>('callTool', 'queueNodes', { nodeIds });
    await window.call('rest');
    const what = nodeIds.map((id) => nameOf(round, id)).join(' and ');
    return `${told}, and order ${what}${queued.error ? ` (${queued.error})` : ''}`;
  },
};
