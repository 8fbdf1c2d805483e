import type { Deeds } from './aim.ts';
import { type Expected, widthOf } from './expected.ts';
import { type Seen, see, selectedIn } from './seen.ts';

/** What people take back when it wasn't what they meant. */
const TAKEN_BACK = [
  'drag',
  'add',
  'duplicate',
  'continueFrom',
  'rename',
  'pressKeys',
  'chooseInMenu',
  'connect',
  'resize',
  'group',
  'ungroup',
  'moveGroup',
  'renameGroup',
  'resizeTogether',
  'write',
  'writePrompt',
  'dragFromPanel',
  'takeFromPanel',
];

/** What Ctrl+Z takes back, card by card. */
const cardsIn = (seen: Seen) =>
  Object.entries(seen.cards).map(
    ([id, card]) => [id, JSON.stringify([card.x, card.y, widthOf(card, seen), card.says])] as const,
  );

const isSameWork = (one: Seen, other: Seen) =>
  JSON.stringify([cardsIn(one), one.lines, one.groups, one.prompt]) ===
  JSON.stringify([cardsIn(other), other.lines, other.groups, other.prompt]);

/** Ctrl+Z after each of these deeds, and sometimes there and back again. */
export const undoingOf = (deeds: Deeds): Deeds => ({
  async undo(moment) {
    const { page, random, before } = moment;
    const deed = await deeds[random.pick(TAKEN_BACK)]?.(moment);
    if (!deed) return undefined;
    const isRedone = random.chance(0.3);
    let left: Expected | undefined;
    return {
      told: `${deed.told}, and presses Ctrl+Z${isRedone ? ', Ctrl+Shift+Z and Ctrl+Z' : ''}`,
      async expected(after) {
        if (left) return { ...left, selected: selectedIn(after), mayViewMove: true };
        const isSamePanel = after.panelOf === before.panelOf;
        return { mayViewMove: true, prompt: isSamePanel ? before.prompt : undefined };
      },
      async act() {
        await deed.act();
        const done = await see(page);
        const { expected } = deed;
        left = typeof expected === 'function' ? await expected(done) : expected;
        // A line that was refused, for example, leaves nothing to take back.
        if (isSameWork(done, before)) return;
        await page.keyboard.press('Control+z');
        const isRefused = await page.getByText('Undo and Redo wait while').isVisible();
        // The notice may still be there from the time before.
        if (isSameWork(await see(page), done) && isRefused) return;
        left = undefined;
        if (!isRedone) return;
        await page.keyboard.press('Control+Shift+z');
        const redone = new Map(cardsIn(await see(page)));
        const others = cardsIn(done).filter(([id, card]) => (redone.get(id) ?? card) !== card);
        if (others.length > 0) throw new Error(`Ctrl+Shift+Z left ${others} as ${redone}`);
        await page.keyboard.press('Control+z');
      },
    };
  },
});
