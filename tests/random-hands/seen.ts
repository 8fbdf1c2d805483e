import type { Page } from 'playwright-core';
import { findMiddle, findPlayer, findSpots, hasRoom, isReached, seeCanvas } from './page-side.js';

export interface Point {
  x: number;
  y: number;
}

export interface SeenCard extends Point {
  type: string;
  /** Where the window shows it. */
  box: { left: number; top: number; right: number; bottom: number };
  /** Its name, the text that is written on it, and "2 / 4" for the second of four takes. */
  says: { name?: string; text?: string; counter?: string };
  isSelected: boolean;
  isInSight: boolean;
}

export interface Seen {
  /** Of the canvas in the window. */
  size: { width: number; height: number };
  view: Point & { zoom: number };
  cards: Record<string, SeenCard>;
  /** The connections, each as the ids of its two cards. */
  lines: string[];
  /** The names of the groups. */
  groups: string[];
  /** In the panel of the selected card. */
  prompt?: string;
  /** The cards whose clip or sound is heard. */
  playing: string[];
  /** The card under the pointer. */
  hovered?: string;
  /** The card that has the focus, and the field or panel that keeps the keys to itself. */
  keys: { owner?: string; keeper?: string };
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

export const findPlace = (page: Page, id: string, part: string) =>
  page.evaluate(findMiddle, { id, part }) as Promise<Point | undefined>;

export const isReachedAt = (page: Page, selector: string, { x, y }: Point) =>
  page.evaluate(isReached, { selector, x, y }) as Promise<boolean>;

export const hasRoomAround = (page: Page, { x, y }: Point, margin: number) =>
  page.evaluate(hasRoom, { x, y, margin }) as Promise<boolean>;

export interface SeenPlayer {
  /** Where it is started and stopped. */
  button: Point;
  /** Where a moment is chosen. */
  line: { left: number; right: number; y: number };
  /** A clip also starts and stops at a press on its picture. */
  picture?: Point;
  /** Whether nothing lies over its button and its line. */
  isFree: boolean;
  isPlaying: boolean;
  /** From 0 to 1. */
  heard: number;
}

export const seePlayer = (page: Page, id: string) =>
  page.evaluate(findPlayer, { id }) as Promise<SeenPlayer | undefined>;

export const selectedIn = ({ cards }: Seen) =>
  Object.keys(cards).filter((id) => cards[id]?.isSelected);
