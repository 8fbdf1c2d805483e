import { complain } from '../memory.ts';
import { describeOrder } from '../story.ts';
import type { Deed } from './deed.ts';

/** Undo and redo bring back what was seen at that step. */
const travel = (action: 'undo' | 'redo', told: string): Deed => ({
  weight: 2,
  async act(round) {
    const { window, knowledge } = round;
    if (!(await window.call<boolean>('run', action))) return undefined;
    const moment = round.moments.get(await window.call<number>('countSteps'));
    if (!moment || moment.surroundings !== round.surroundings) {
      round.wishes = new Map();
      round.panels.clear();
      return told;
    }
    round.wishes = moment.wishes;
    await window.call('select', [moment.id]);
    const { panel } = await window.look();
    const now = panel && describeOrder(panel, knowledge);
    if (now !== moment.shown)
      complain(round, `${action} changes more`, `\n      ${now}\n      ${moment.shown}`);
    return told;
  },
});

export const undo = travel('undo', 'takes a step back');
export const redo = travel('redo', 'goes a step on again');
