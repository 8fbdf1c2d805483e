/*
 * Opens the panels beside the canvas and brings items from them onto it, by dragging or by a
 * press. The deeds with items both start from aimAtItem, which finds an item in a panel that has
 * some and scrolls it into view while the deed is still being drawn up. The presses and the drag
 * itself wait for act.
 */
import { aimAtCanvas, aimAtCard, type Deeds, EDGE, type Moment } from './aim.ts';
import { drag } from './drag.ts';
import { selectedIn } from './seen.ts';

const PANELS = ['history-panel', 'asset-library-panel'];
const ITEMS = 'button[draggable="true"]';

/** An item of the open panel, and its middle. */
async function aimAtItem({ page, random }: Moment) {
  // The first panel with items wins, so the library is looked at only if the history shows none.
  for (const panel of PANELS) {
    const items = page.getByTestId(panel).locator(ITEMS);
    const count = await items.count();
    if (count === 0) continue;
    // Rounding down turns the range into an index: with 3 items, 2.7 picks the last, number 2.
    const item = items.nth(Math.floor(random.between(0, count)));
    await item.scrollIntoViewIfNeeded({ timeout: 5000 });
    const name = await item.getAttribute('aria-label');
    // Measured after scrolling, since that changes where the item lies.
    const { x, y, width, height } = (await item.boundingBox())!;
    return { name, spot: { x: x + width / 2, y: y + height / 2 } };
  }
  return undefined;
}

/** The panels beside the canvas, and what comes from them. */
export const panelDeeds: Deeds = {
  async openPanel({ page, random, before }) {
    const name = random.pick(['ask-morly-button', 'toolbar-history', 'toolbar-asset-library']);
    const button = page.getByTestId(name);
    if (!(await button.isVisible())) return undefined;
    return {
      told: `presses ${name}`,
      // It makes room for itself beside what is selected.
      expected: { mayViewMove: selectedIn(before).length > 0 },
      act: () => button.click({ timeout: 5000 }),
    };
  },

  async lookInHistory({ page, random }) {
    const tab = page.getByTestId(`history-tab-${random.pick(['images', 'videos'])}`);
    if (!(await tab.isVisible())) return undefined;
    return {
      told: `presses ${await tab.textContent()} in the history`,
      expected: {},
      act: () => tab.click({ timeout: 5000 }),
    };
  },

  async dragFromPanel(moment) {
    const item = await aimAtItem(moment);
    const isOnCard = moment.random.chance(0.4);
    // Without an item no target is sought. Both ways of aiming get the same margin.
    const end = item && (await (isOnCard ? aimAtCard : aimAtCanvas)(moment, EDGE));
    if (!end) return undefined;
    // A target on a card carries its point in spot, while one on the canvas is the point itself.
    const { x, y } = 'spot' in end ? end.spot : end;
    return {
      told: `drags ${item.name} from its panel to ${'told' in end ? end.told : `${x}, ${y}`}`,
      expected: { added: { x, y }, mayViewMove: true },
      act: () => drag(moment, item.spot, { x, y }),
    };
  },

  // A press names no place on the canvas, so the new card is expected near and not at a point.
  async takeFromPanel(moment) {
    const item = await aimAtItem(moment);
    return (
      item && {
        told: `presses ${item.name} in its panel`,
        expected: { added: 'near', mayViewMove: true },
        act: () => moment.page.mouse.click(item.spot.x, item.spot.y),
      }
    );
  },
};
