import type { Page } from 'playwright-core';
import { findSpots, seeCanvas } from './page-side.js';

export interface Point {
  x: number;
  y: number;
}

export interface SeenCard extends Point {
  type: string;
  /** Where the window shows it. */
  box: { left: number; top: number; right: number; bottom: number };
  isSelected: boolean;
  isInSight: boolean;
}

export interface Seen {
  /** Of the canvas in the window. */
  size: { width: number; height: number };
  view: Point & { zoom: number };
  cards: Record<string, SeenCard>;
  /** The card that holds the focus, and whether letters would be written somewhere. */
  keys: { owner?: string; isWriting: boolean };
  panelOf?: string;
  isInGesture: boolean;
  /** A menu, a dialog or a viewer lies over the canvas. */
  isCovered: boolean;
}

const GLANCE_MS = 60;
const PATIENCE_MS = 3000;

/** Looks until nothing moves any more. */
export async function see(page: Page): Promise<Seen> {
  let before = '';
  for (const end = Date.now() + PATIENCE_MS; ; ) {
    const seen = (await page.evaluate(seeCanvas)) as Seen;
    const now = JSON.stringify(seen);
    if (now === before || Date.now() > end) return seen;
    before = now;
    await page.waitForTimeout(GLANCE_MS);
  }
}

export async function findSpot(page: Page, points: Point[], margin: number, id?: string) {
  const spots = await page.evaluate(findSpots, { id, points, margin });
  return spots[0] as (Point & { on: string }) | undefined;
}

export const selectedIn = ({ cards }: Seen) =>
  Object.keys(cards).filter((id) => cards[id]?.isSelected);
