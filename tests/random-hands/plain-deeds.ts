/*
 * Does the everyday things on a canvas: selecting, dragging, copying, adding and leaving cards
 * alone. Each deed is drawn up from the state before it, with points and boxes in screen pixels,
 * and act carries it out later. What is expected is worked out beforehand from the same points
 * that act uses, so the two have to be changed together.
 */
import {
  aimAtCanvas,
  aimAtCard,
  type Deed,
  type Deeds,
  EDGE,
  isAllInSight,
  isOffEdges,
  type Moment,
} from './aim.ts';
import { carry } from './drag.ts';
import { isOnTop } from './page-side.js';
import { findPlace, selectedIn } from './seen.ts';

/** What of a card people take hold of beside its middle. */
const HANDLES = ['node-title', 'node-result-counter', 'reference-edit', 'generation-loader'];

async function drag(moment: Moment): Promise<Deed | undefined> {
  const aim = await aimAtCard(moment, EDGE);
  const end = await aimAtCanvas(moment, EDGE);
  const { page, before, random } = moment;
  if (!aim || !end) return undefined;
  const { id } = aim;
  // Selected cards are carried together.
  const ids = before.cards[id]?.isSelected ? selectedIn(before) : [id];
  const handle = random.pick(HANDLES);
  // Half the time a handle is tried. A card may lack the one drawn, and then the drag starts from
  // the spot aimed at.
  const held = random.chance(0.5) ? await findPlace(page, id, handle) : undefined;
  // The middle of a handle can lie too near the edges, where the drag couldn't be relied on, so it
  // is checked like any other start.
  const isHeldInside = held && (await isOffEdges(moment, held));
  const spot = isHeldInside ? held : aim.spot;
  // Gives both the act and the way the cards should go, so that what is expected matches the path
  // really taken. If it gives nothing, there is no deed.
  const carrying = carry(moment, spot, end);
  return (
    carrying && {
      told: `drags ${isHeldInside ? `${id} by its ${handle}` : aim.told} to ${end.x}, ${end.y}`,
      expected: { selected: ids, moved: { ids, ...carrying.way } },
      act: carrying.act,
    }
  );
}

/** What people do on a canvas, each with what they expect of it. Undefined if there is no occasion now. */
export const plainDeeds: Deeds = {
  async select(moment) {
    const aim = await aimAtCard(moment);
    if (!aim) return undefined;
    const { id, spot, told } = aim;
    return {
      told: `presses ${told}`,
      expected: { selected: [id], mayViewMove: !isAllInSight(moment.before, id) },
      act: () => moment.page.mouse.click(spot.x, spot.y),
    };
  },

  drag,

  async leave(moment) {
    const spot = await aimAtCanvas(moment);
    const { page, before, random } = moment;
    if (!spot) return undefined;
    const place = `the empty canvas at ${spot.x}, ${spot.y}`;
    // Half the time the canvas is pressed, which clears the selection. Otherwise its menu is
    // opened and closed, which has to leave the selection as it was.
    if (random.chance(0.5)) {
      return {
        told: `presses ${place}`,
        expected: { selected: [] },
        act: () => page.mouse.click(spot.x, spot.y),
      };
    }
    return {
      told: `right-clicks ${place} and leaves the menu`,
      expected: { selected: selectedIn(before) },
      async act() {
        await page.mouse.click(spot.x, spot.y, { button: 'right' });
        // Without this wait, Escape could come before the menu and leave it open.
        await page.getByRole('menu').first().waitFor({ timeout: 5000 });
        await page.keyboard.press('Escape');
      },
    };
  },

  async duplicate(moment) {
    const aim = await aimAtCard(moment);
    if (!aim || !isAllInSight(moment.before, aim.id)) return undefined;
    const { id, spot, told } = aim;
    const { page, before } = moment;
    const { box } = before.cards[id]!;
    // Each copy lies a little further than the one before.
    const offset = 100 * before.view.zoom;
    const copied = { x: box.left + offset, y: box.top + offset };
    return {
      told: `presses ${told} and Ctrl+D`,
      expected: { added: copied, mayViewMove: true, mayStickOut: true },
      async act() {
        // The press selects the card, and Ctrl+D then copies what is selected.
        await page.mouse.click(spot.x, spot.y);
        await page.keyboard.press('Control+d');
      },
    };
  },

  async add(moment) {
    const spot = await aimAtCanvas(moment);
    const { page, random } = moment;
    const kind = random.pick(['image', 'video', 'text']);
    return (
      spot && {
        told: `double-clicks the canvas at ${spot.x}, ${spot.y} and adds ${kind}`,
        expected: { added: spot, mayViewMove: true },
        async act() {
          // The double click opens the menu that the kind is chosen from, at the point where the
          // card should appear.
          await page.mouse.dblclick(spot.x, spot.y);
          await page.getByTestId(`context-menu-item-${kind}`).click({ timeout: 5000 });
        },
      }
    );
  },

  async continueFrom(moment) {
    const { page, before } = moment;
    const [id, ...more] = selectedIn(before);
    // The + is sought for exactly one selected card, so none or several give no deed.
    if (!id || more.length > 0 || !isAllInSight(before, id)) return undefined;
    const plus = page.locator(`[data-node-id="${id}"]`).getByTestId('node-connector-right');
    if (!(await plus.isVisible())) return undefined;
    // Near the window's edge it may be out of reach.
    const isFree = await plus.evaluate(isOnTop);
    if (!isFree) return undefined;
    return {
      told: `presses the + of ${id} and chooses the first entry`,
      expected: { added: 'near', mayViewMove: true },
      async act() {
        await plus.click({ timeout: 5000 });
        // Which entry comes first depends on the card, so told and expected name neither its kind
        // nor an exact place.
        await page.getByRole('menuitem').first().click({ timeout: 5000 });
      },
    };
  },
};
