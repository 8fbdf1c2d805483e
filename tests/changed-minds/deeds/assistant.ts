import { OFFERED_IMAGE_MODELS, OFFERED_VIDEO_MODELS } from '../../../shared/providers.ts';
import type { Random } from '../../kit/random.ts';
import { listCards, nameOf } from '../memory.ts';
import { expectOrders, readBefore } from '../orders.ts';
import type { Deed } from './deed.ts';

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

/** The assistant changes a card, and may order it, or all of them. */
export const askAssistant: Deed = {
  weight: 3,
  async act(round) {
    const { window, random, cards } = round;
    const card = random.pick((await listCards(round)).filter(({ id }) => cards.includes(id)));
    const patch = pickChange(random, card.type);
    const updates = [{ target: { nodeId: card.id }, patch, resultHandling: 'in_place' }];
    const { ok, error } = await window.call<{ ok: boolean; error?: string }>(
      'callTool',
      'updateNodes',
      { updates },
    );
    const told = `lets the assistant change ${nameOf(round, card.id)}: ${JSON.stringify(patch)}${ok ? '' : ` (${error})`}`;
    if (ok) {
      if ('aspectRatio' in patch) round.isShapeChosen = true;
      if ('imageModel' in patch || 'videoModel' in patch) round.foreign.add(card.id);
      round.wishes.delete(card.id);
      round.panels.clear();
    }
    if (!ok || random.chance(0.5)) return told;
    const nodeIds = random.chance(0.5) ? [card.id] : cards;
    await readBefore(round, nodeIds);
    await expectOrders(round, nodeIds, { by: 'assistant' });
    const queued = await window.call<{ error?: string }>('callTool', 'queueNodes', { nodeIds });
    await window.call('rest');
    const what = nodeIds.map((id) => nameOf(round, id)).join(' and ');
    return `${told}, and order ${what}${queued.error ? ` (${queued.error})` : ''}`;
  },
};
