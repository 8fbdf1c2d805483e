/*
 * Goes back and forth through the steps of the window. `look` stores a moment under the current
 * step count, and `travel` finds it by the count after undo or redo, then compares the panel with
 * it. `regretDeletion` plays one fixed sequence instead, in which the order of calls matters.
 */
import { complain, isAtWork, listCards } from '../memory.ts';
import { describeOrder } from '../story.ts';
import { MOST_CARDS } from './cards.ts';
import type { Deed } from './deed.ts';
import { generateSlowly } from './generating.ts';

/** Undo and redo bring back what was seen at that step. */
const travel = (action: 'undo' | 'redo', told: string): Deed => ({
  weight: 2,
  async act(round) {
    const { window, knowledge } = round;
    if (!(await window.call<boolean>('run', action))) return undefined;
    const moment = round.moments.get(await window.call<number>('countSteps'));
    // Without a comparable moment, nobody knows which wishes hold at this step. They are
    // forgotten, so that later ones aren't demanded from an earlier state.
    if (!moment || moment.surroundings !== round.surroundings) {
      round.wishes = new Map();
      round.panels.clear();
      return told;
    }
    round.wishes = moment.wishes;
    await window.call('select', [moment.id]);
    const { panel } = await window.look();
    // Without a panel this isn't a text, so it differs from the moment and is a finding.
    const now = panel && describeOrder(panel, knowledge);
    if (now !== moment.shown)
      complain(round, `${action} changes more`, `\n      ${now}\n      ${moment.shown}`);
    return told;
  },
});

/**
 * Deletes a clip that waits for its picture, and wants it back long after the queue has ended. Nobody asks
 * for the clip again.
 */
export const regretDeletion: Deed = {
  weight: 2,
  async act(round) {
    const { window, seen, cards } = round;
    const all = await listCards(round);
    const picture = all.find(({ id, type }) => id === seen.panel?.id && type === 'Image');
    if (!picture || all.some(isAtWork) || cards.length >= MOST_CARDS) return undefined;
    const told = await generateSlowly.act(round);
    if (!told) return undefined;
    const now = await listCards(round);
    // The clip needs a picture that is still being made. If the order was refused or is already
    // over, this ends as a plain order.
    if (now.find(({ id }) => id === picture.id)?.status !== 'loading') return told;
    await window.call('run', 'addVideo', { nodeIds: [picture.id], side: 'right' });
    const [clip = ''] = await window.call<string[]>('selected');
    round.made.push(clip);
    await window.call('write', 'A boat at night');
    await window.press('node-generate-button');
    // The new clip is still selected, so this deletes the clip and not the picture.
    await window.call('run', 'deleteSelection');
    // The picture arrives while the clip is gone. Undo has to come after this and after the wait,
    // or the queue could still be running.
    await window.deliver();
    await window.call('letTimePass', 10);
    await window.call('run', 'undo');
    await window.call('rest');
    round.surroundings += 1;
    round.panels.clear();
    const back = (await listCards(round)).find(({ id }) => id === clip);
    // A clip that doesn't come back at all has no status, and is reported here too.
    if (back?.status !== 'idle') complain(round, 'not back at rest', `${clip} is ${back?.status}`);
    return `${told}, deletes the clip that waits for it, and wants that back much later`;
  },
};

export const undo = travel('undo', 'takes a step back');
export const redo = travel('redo', 'goes a step on again');
