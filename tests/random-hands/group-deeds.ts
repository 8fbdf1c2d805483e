/*
 * Offers the deeds that concern several cards at once: selecting them with a frame, grouping, and
 * renaming, moving, resizing or ungrouping what belongs together. Each method picks its spots from
 * the snapshot and the live page, and returns undefined when the outcome couldn't be foretold.
 * Where the outcome shows only afterwards, `expected` is a function that reads the later snapshot,
 * or what `act` has noted, and throws if the cards contradict each other.
 */
import {
  aimAtCanvas,
  aimAtCard,
  type Deeds,
  EDGE,
  isAllInSight,
  isOffEdges,
  type Moment,
} from './aim.ts';
import { carry, drag } from './drag.ts';
import { isReachedAt, type Point, see, selectedIn } from './seen.ts';

const TYPING = { delay: 30 };

/** A spot near the beginning of a group's name, if a press there reaches it. */
async function aimAtName(moment: Moment) {
  // With exactly one group there is one label to find; a locator that matches several would throw
  // when asked for its box. The box is null if the label isn't visible, and then there is no spot
  // either.
  const { page, before } = moment;
  if (before.groups.length !== 1) return undefined;
  const box = await page.getByTestId('group-label').boundingBox();
  const spot = box && { x: Math.round(box.x + 10), y: Math.round(box.y + box.height / 2) };
  const isFree = spot && (await isReachedAt(page, '[data-testid="group-label"]', spot));
  return isFree && (await isOffEdges(moment, spot)) ? spot : undefined;
}

/** Groups, and the frame around several cards. */
export const groupDeeds: Deeds = {
  async frame(moment) {
    const { before } = moment;
    const [from, to] = [await aimAtCanvas(moment, EDGE), await aimAtCanvas(moment, EDGE)];
    if (!from || !to || Math.hypot(to.x - from.x, to.y - from.y) < EDGE) return undefined;
    const [left, right] = [Math.min(from.x, to.x), Math.max(from.x, to.x)];
    const [top, bottom] = [Math.min(from.y, to.y), Math.max(from.y, to.y)];
    // A positive `rim` widens the frame and a negative one shrinks it. For a frame that ends at
    // 500, a card that begins at 501 is touched with a rim of 2 but not with -2, so the counts
    // differ and the deed is dropped. Widening can only add cards, so equal counts mean the same
    // cards.
    const touchedBy = (rim: number) =>
      Object.keys(before.cards).filter((id) => {
        const { box } = before.cards[id]!;
        const isBeside = box.left > right + rim || box.right < left - rim;
        return !isBeside && box.top < bottom + rim && box.bottom > top - rim;
      });
    const touched = touchedBy(0);
    // Nobody can tell whether a card is touched that ends right at the frame.
    if (touchedBy(-2).length !== touchedBy(2).length) return undefined;
    return {
      told: `draws a frame from ${from.x}, ${from.y} to ${to.x}, ${to.y}`,
      expected: { selected: touched },
      act: () => drag(moment, from, to),
    };
  },

  async group(moment) {
    const { page, before } = moment;
    // Both picks are random and may hit the same card, which is no occasion for a group. There
    // must be no group yet, since afterwards the new one is expected to be the only one.
    const [one, other] = [await aimAtCard(moment), await aimAtCard(moment)];
    if (!one || !other || one.id === other.id || before.groups.length > 0) return undefined;
    if (!isAllInSight(before, one.id) || !isAllInSight(before, other.id)) return undefined;
    // The panel of the first may lie over the second.
    let isFree = true;
    const both = [one.id, other.id];
    return {
      told: `presses ${one.told}, with Shift ${other.told}, and groups them`,
      // Has to be a function: `act` sets `isFree` while it runs, and a plain object would be built
      // before that.
      expected: async () =>
        isFree
          ? { selected: both, arranged: both, groups: ['New Group'], mayViewMove: true }
          : { selected: [one.id] },
      async act() {
        await page.mouse.click(one.spot.x, one.spot.y);
        await page.keyboard.down('Shift');
        // Can be asked only after the first click, because that click opens the panel. If the
        // second card is covered, Shift is still released before `act` returns, so that it doesn't
        // stay down for later deeds.
        isFree = await isReachedAt(page, `[data-node-id="${other.id}"]`, other.spot);
        if (isFree) await page.mouse.click(other.spot.x, other.spot.y);
        await page.keyboard.up('Shift');
        if (!isFree) return;
        // Looks at the window afresh, as `before` knows nothing of these clicks.
        if (selectedIn(await see(page)).length < 2) throw new Error('Shift did not add the card');
        await page.mouse.click(one.spot.x, one.spot.y, { button: 'right' });
        await page.getByTestId('context-menu-item-group-nodes').click({ timeout: 5000 });
      },
    };
  },

  async renameGroup(moment) {
    const { page, random } = moment;
    const spot = await aimAtName(moment);
    if (!spot) return undefined;
    const name = `Scene ${Math.round(random.between(10, 99))}`;
    return {
      told: `double-clicks the name of a group and types ${name}`,
      expected: { groups: [name] },
      async act() {
        await page.mouse.dblclick(spot.x, spot.y);
        await page.keyboard.type(name, TYPING);
        await page.keyboard.press('Enter');
      },
    };
  },

  async moveGroup(moment) {
    const spot = await aimAtName(moment);
    const end = spot && (await aimAtCanvas(moment, EDGE));
    // Undefined if the end is less than `EDGE` away, and then there is no deed.
    const carrying = end && carry(moment, spot, end);
    return (
      carrying && {
        told: `drags a group by its name to ${end.x}, ${end.y}`,
        // The members are known only from the selection that the drag leaves, and a group has at
        // least two. Those cards must have moved by `way`, and the others must have stayed. At a
        // zoom of 0.4, a drag of 441 pixels to the right moves them by (441 - 41) / 0.4 = 1000
        // units.
        async expected(after) {
          const ids = selectedIn(after);
          if (ids.length < 2) throw new Error(`selected is ${ids.join() || 'nothing'}`);
          return { selected: ids, moved: { ids, ...carrying.way } };
        },
        act: carrying.act,
      }
    );
  },

  async resizeTogether(moment) {
    const { page, before, random } = moment;
    const handle = page.getByTestId('selection-resize-handle');
    const box = (await handle.count()) === 1 && (await handle.boundingBox());
    if (!box) return undefined;
    const corner: Point = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
    const way = Math.round(random.between(20, 60)) * (random.chance(0.5) ? 1 : -1);
    const selector = '[data-testid="selection-resize-handle"]';
    const end = { x: corner.x + way, y: corner.y + way };
    // Both ends must be off the edges, or the drag would move the view and the widths and places
    // couldn't be compared.
    const isInside = (await isOffEdges(moment, corner)) && (await isOffEdges(moment, end));
    const isFree = isInside && (await isReachedAt(page, selector, corner));
    // Narrow cards, such as references, grow to the least width of a frame's cards.
    const isNarrow = Object.values(before.cards).some(
      ({ box: { left, right } }) => right - left < 200 * before.view.zoom,
    );
    if (!isFree || isNarrow) return undefined;
    return {
      told: `drags the corner of the frame around several cards by ${way}`,
      async expected({ cards, view }) {
        // Finds the cards that were resized by their change in width. One that went from 300 to
        // 330 pixels has a share of 1.1; changes up to 0.002 count as rounding. A card that is no
        // longer drawn is compared with itself and drops out.
        const changes = Object.entries(before.cards).flatMap(([id, { box: was }]) => {
          const { left, right } = cards[id]?.box ?? was;
          const share = (right - left) / (was.right - was.left);
          return Math.abs(share - 1) > 0.002 ? [{ id, share }] : [];
        });
        const shares = changes.map(({ share }) => share);
        // Shares of 1.1 and 1.11 pass as growing together, 1.1 and 1.13 don't. If no width
        // changed, `least` is Infinity and `most` is -Infinity, so none of the checks on growth
        // throws and `ids` is empty.
        const [least, most] = [Math.min(...shares), Math.max(...shares)];
        if (most - least > 0.02) throw new Error(`the cards grew by ${shares.join(' and ')}`);
        if (way > 0 ? least < 1 : most > 1) throw new Error(`the cards grew by ${shares.join()}`);
        if (view.zoom !== before.view.zoom) throw new Error('the view zoomed');
        const ids = changes.map(({ id }) => id);
        // Cards of a resized frame change their places too, so they are named in both lists. All
        // others must keep both place and width.
        return { arranged: ids, resized: ids };
      },
      act: () => drag(moment, corner, end),
    };
  },

  async ungroup(moment) {
    const { page } = moment;
    const spot = await aimAtName(moment);
    return (
      spot && {
        told: 'right-clicks the name of a group and ungroups it',
        expected: { groups: [], mayViewMove: true },
        // Only the group goes. No card is named as gone or moved, so each must still be where it
        // was.
        async act() {
          await page.mouse.click(spot.x, spot.y, { button: 'right' });
          await page.getByTestId('context-menu-item-ungroup').click({ timeout: 5000 });
        },
      }
    );
  },
};
