import type { Page } from 'playwright-core';
import type { Random } from '../kit/random.ts';
import type { Expected } from './expected.ts';
import { findSpot, hasRoomAround, type Point, type Seen, type SeenCard } from './seen.ts';

export interface Deed {
  told: string;
  /** A function, if that depends on what the window says meanwhile. */
  expected: Expected | ((after: Seen) => Promise<Expected>);
  act(): Promise<void>;
}

export interface Moment {
  page: Page;
  random: Random;
  before: Seen;
}

export type Deeds = Record<string, (moment: Moment) => Promise<Deed | undefined>>;

/** The edge of the window near which a drag moves the view. */
export const EDGE = 130;
const MANY = 12;

/** Whether a drag that begins or ends here leaves the view where it is. */
export const isOffEdges = ({ page }: Moment, point: Point) => hasRoomAround(page, point, EDGE);

/** Some spots in a part of the window, as a hand would hit them. */
const spotsIn = (random: Random, box: Record<'left' | 'top' | 'right' | 'bottom', number>) =>
  Array.from({ length: MANY }, () => ({
    x: Math.round(random.between(box.left + 3, box.right - 3)),
    y: Math.round(random.between(box.top + 3, box.bottom - 3)),
  }));

export const isOfType = (type: string) => (card: SeenCard) => card.type === type;

/** A card that can be pressed somewhere, with the spot and what lies there. */
export async function aimAtCard(
  { page, random, before }: Moment,
  edge = 0,
  isMeant = (_: SeenCard) => true,
) {
  const { width, height } = before.size;
  const ids = Object.keys(before.cards).filter((id) => isMeant(before.cards[id]!));
  for (let tries = 0; tries < 5 && ids.length > 0; tries += 1) {
    const id = random.pick(ids);
    const { box } = before.cards[id]!;
    const [left, top] = [Math.max(box.left, edge), Math.max(box.top, edge)];
    const [right, bottom] = [
      Math.min(box.right, width - edge),
      Math.min(box.bottom, height - edge),
    ];
    if (right - left < 10 || bottom - top < 10) continue;
    const points = spotsIn(random, { left, top, right, bottom });
    const seen = await findSpot(page, points, edge, id);
    if (!seen) continue;
    // A player or a button may appear under a hand that arrives.
    await page.mouse.move(seen.x, seen.y, { steps: 3 });
    const spot = await findSpot(page, [seen], edge, id);
    if (spot) return { id, spot, told: `${id} on its ${spot.on} at ${spot.x}, ${spot.y}` };
  }
  return undefined;
}

/** A free spot of the canvas, with some room to the window's edges and to its panels. */
export async function aimAtCanvas({ page, random, before }: Moment, margin = 0) {
  const { width, height } = before.size;
  const room = { left: margin, top: margin, right: width - margin, bottom: height - margin };
  return findSpot(page, spotsIn(random, room), margin);
}

export const isAllInSight = ({ cards }: Seen, id: string) => cards[id]?.isInSight ?? false;
