import { aimAtCanvas, aimAtCard, type Deeds, EDGE, isAllInSight } from './aim.ts';
import { drag } from './drawing-deeds.ts';
import { findPlace, isReachedAt, see, selectedIn } from './seen.ts';

/** Longer than a double click. */
const PAUSE_MS = 400;

/** Takes, clips, sounds, the viewer, and what comes from the panels. */
export const mediaDeeds: Deeds = {
  async leaf({ page, before, random }) {
    const [id] = selectedIn(before);
    const counter = before.cards[id ?? '']?.says.counter;
    const way = random.pick(['next', 'previous'] as const);
    const place = id && counter && (await findPlace(page, id, `node-result-${way}`));
    if (!place) return undefined;
    const [now = 1, count = 1] = counter.split('/').map(Number);
    const next = ((now - 1 + (way === 'next' ? 1 : -1) + count) % count) + 1;
    return {
      told: `leafs to the ${way} take of ${id}`,
      expected: { selected: [id], says: { [id]: { counter: `${next} / ${count}` } } },
      act: () => page.mouse.click(place.x, place.y),
    };
  },

  async play(moment) {
    const aim = await aimAtCard(moment, 0, 'Video');
    const { page, before } = moment;
    if (!aim?.spot.on.match(/clip|video/) || !isAllInSight(before, aim.id)) return undefined;
    const { id, spot, told } = aim;
    const isPlaying = async () => (await see(page)).playing.includes(id);
    return {
      told: `selects ${told}, plays and pauses it`,
      expected: { selected: [id] },
      async act() {
        await page.mouse.click(spot.x, spot.y);
        await page.waitForTimeout(PAUSE_MS);
        const bar = page.locator(`[data-node-id="${id}"] video[controls]`);
        if (!(await bar.isVisible())) return;
        const was = await isPlaying();
        // Above the middle may be the number of its take, and below it is the player's bar.
        const { x, y, width, height } = (await bar.boundingBox())!;
        const middle = { x: x + width / 4, y: y + height * 0.45 };
        if (!(await isReachedAt(page, `[data-node-id="${id}"] video`, middle))) return;
        await page.mouse.click(middle.x, middle.y);
        await page.waitForTimeout(PAUSE_MS);
        if ((await isPlaying()) === was) throw new Error(`a press left it ${was ? 'on' : 'off'}`);
        await page.mouse.click(middle.x, middle.y);
        await page.waitForTimeout(PAUSE_MS);
        if ((await isPlaying()) !== was) throw new Error(`a second press left it so`);
      },
    };
  },

  async view(moment) {
    const aim = await aimAtCard(moment);
    const { page, before } = moment;
    // The canvas alone has no viewer.
    const hasViewer = await page.getByTestId('toolbar-history').isVisible();
    if (!hasViewer || !aim?.spot.on.match(/img|clip|video/)) return undefined;
    const { id, spot, told } = aim;
    // The pictures that a card is made from belong to other cards.
    if (await isReachedAt(page, '[data-input-id]', spot)) return undefined;
    // Until it is cut, a trim shows the clip of another card.
    if (!isAllInSight(before, id) || before.cards[id]?.type.endsWith('Trim')) return undefined;
    return {
      told: `double-clicks ${told} and closes the viewer`,
      expected: { selected: [id] },
      async act() {
        await page.mouse.dblclick(spot.x, spot.y);
        await page.getByTestId('media-viewer').waitFor({ timeout: 5000 });
        await page.keyboard.press('Escape');
        await page.getByTestId('media-viewer').waitFor({ state: 'detached', timeout: 5000 });
      },
    };
  },

  async dragFromPanel(moment) {
    const { page, random } = moment;
    const panel = random.pick(['history-item', 'asset-library-card']);
    const item = page.getByTestId(panel).first();
    const end = (await item.isVisible()) && (await aimAtCanvas(moment, EDGE));
    const box = end && (await item.boundingBox());
    if (!box) return undefined;
    return {
      told: `drags the first ${panel} to ${end.x}, ${end.y}`,
      expected: { added: end, mayViewMove: true },
      act: () => drag(moment, { x: box.x + box.width / 2, y: box.y + box.height / 2 }, end),
    };
  },
};
