/*
 * Offers three drags that start at a part of the one selected card. Each method first checks on
 * the earlier snapshot whether there is an occasion, and returns undefined if not. Otherwise it
 * returns a deed whose `act` does the drag and whose `expected` names the changes that are
 * allowed; a function there looks at the window after the drag.
 */
import { LEAST_WIDTH } from '../../src/document/places/resize-nodes.ts';
import {
  aimAtCanvas,
  aimAtCard,
  type Deeds,
  EDGE,
  isAllInSight,
  isOffEdges,
  type Moment,
} from './aim.ts';
import { drag } from './drag.ts';
import { findPlace, selectedIn } from './seen.ts';

/**
 * Needs exactly one selected card. A start too close to the window's edge is turned down, because
 * a drag from there would move the view as well.
 */
async function findConnector(moment: Moment) {
  const { page, before } = moment;
  const [id, ...more] = selectedIn(before);
  if (!id || more.length > 0) return undefined;
  const start = await findPlace(page, id, 'node-connector-right');
  return start && (await isOffEdges(moment, start)) ? { id, start } : undefined;
}

/** Drags that begin at a part of the selected card: lines, and the corner that resizes it. */
export const drawingDeeds: Deeds = {
  async connect(moment) {
    const from = await findConnector(moment);
    const to = from && (await aimAtCard(moment, EDGE));
    if (!to || to.id === from.id) return undefined;
    const { page } = moment;
    const line = `${from.id} ${to.id}`;
    return {
      told: `draws a line from the + of ${from.id} to ${to.told}`,
      // A missing line is accepted only while an alert is visible. Without an alert the line is
      // demanded, and if it was drawn in spite of one, it is expected too. Naming the target in
      // `resized` permits another width but doesn't require it.
      async expected({ lines }) {
        const isRefused = await page.getByTestId('alert').first().isVisible();
        const isDrawn = !isRefused || lines.includes(line);
        // A trim takes the shape of its clip.
        return { selected: [from.id], lines: isDrawn ? [line] : [], resized: [to.id] };
      },
      act: () => drag(moment, from.start, to.spot),
    };
  },

  async dropLine(moment) {
    const from = await findConnector(moment);
    const end = from && (await aimAtCanvas(moment, EDGE));
    if (!end || Math.hypot(end.x - from.start.x, end.y - from.start.y) < EDGE) return undefined;
    const { page } = moment;
    return {
      told: `drops a line from the + of ${from.id} at ${end.x}, ${end.y} and leaves the menu`,
      expected: { selected: [from.id] },
      async act() {
        await drag(moment, from.start, end);
        // Escape has to wait for the menu, or it would be pressed with nothing to close. No line
        // is named in `expected`, so one that stays behind counts as a fault.
        await page.getByRole('menu').first().waitFor({ timeout: 5000 });
        await page.keyboard.press('Escape');
      },
    };
  },

  async resize(moment) {
    const { page, before, random } = moment;
    const [id, ...more] = selectedIn(before);
    if (!id || more.length > 0 || !isAllInSight(before, id)) return undefined;
    const corner = await findPlace(page, id, 'node-resize-handle');
    if (!corner) return undefined;
    const { box } = before.cards[id]!;
    // A narrower one, such as a character, is that wide as soon as it is resized.
    if (box.right - box.left < LEAST_WIDTH * before.view.zoom) return undefined;
    const way = Math.round(random.between(20, 60)) * (random.chance(0.5) ? 1 : -1);
    if (!(await isOffEdges(moment, { x: corner.x + way, y: corner.y }))) return undefined;
    return {
      told: `drags the lower right corner of ${id} by ${way}`,
      async expected({ cards }) {
        const { left = 0, right = 0 } = cards[id]?.box ?? {};
        const wider = right - left - (box.right - box.left);
        // A card may stop early at a limit, but not go the other way. With `way` -50, a change of
        // -20 or 0 passes as a limit, while +5 throws. With `way` 40, a change of 41 is no limit
        // but lies within the 2 pixels allowed for rounding.
        const isAtLimit = Math.abs(wider) < Math.abs(way) && Math.sign(wider) !== -Math.sign(way);
        if (!isAtLimit && Math.abs(wider - way) > 2) throw new Error(`it is wider by ${wider}`);
        return { selected: [id], resized: [id] };
      },
      act: () => drag(moment, corner, { x: corner.x + way, y: corner.y }),
    };
  },
};
