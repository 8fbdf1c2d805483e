import { EDGE, type Moment } from './aim.ts';
import type { Point } from './seen.ts';

/** Longer than a line that is thrown away. */
const AIMING_MS = 250;
/** How far the pointer goes before cards follow it. */
const TAKEN_UP = 41;

/** Drags from one spot to another as a person does, and moves on after the release. */
export async function drag({ page }: Moment, from: Point, to: Point) {
  await page.mouse.move(from.x, from.y, { steps: 3 });
  await page.mouse.down();
  await page.mouse.move((from.x + to.x) / 2, (from.y + to.y) / 2, { steps: 4 });
  await page.waitForTimeout(AIMING_MS);
  await page.mouse.move(to.x, to.y, { steps: 4 });
  await page.mouse.up();
  await page.mouse.move(to.x + 12, to.y + 8, { steps: 2 });
}

/** Carries what is pressed at a spot to another one, and says how far it goes, in units of the canvas. */
export function carry({ page, before }: Moment, from: Point, to: Point) {
  const distance = Math.hypot(to.x - from.x, to.y - from.y);
  if (distance < EDGE) return undefined;
  const share = TAKEN_UP / distance;
  const taken = { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
  const { zoom } = before.view;
  return {
    way: { x: (to.x - taken.x) / zoom, y: (to.y - taken.y) / zoom },
    async act() {
      await page.mouse.move(from.x, from.y, { steps: 3 });
      await page.mouse.down();
      await page.mouse.move(taken.x, taken.y);
      await page.mouse.move(to.x, to.y, { steps: 8 });
      await page.mouse.up();
      // Whatever still holds the card would take it along.
      await page.mouse.move(to.x + 30, to.y + 20, { steps: 3 });
    },
  };
}
