import { clamp } from '../../../shared/clamp.ts';
import type { Box, ScreenPoint } from '../../document/places/points.ts';
import type { Size } from '../../document/places/viewport.ts';

const GAP = 12;
const EDGE = 12;
const MOST_COVERED = 0.25;

/** Keeps a control on the canvas between 0.8 and 1 of its own size on the screen. */
export const getControlZoomScale = (zoom: number) => clamp(zoom, 0.8, 1) / zoom;

export type Side = 'below' | 'above';

interface CardOnScreen extends Box {
  /** What its name takes above it. */
  nameHeight: number;
}

/**
 * Where the panel of a card lies on the screen: under it, or over its name where there is no room
 * below, and inside what is visible for as long as the card itself is in sight. It changes sides only
 * when it would cover much of the card, so that it doesn't jump while somebody writes.
 */
export function placePanel(
  card: CardOnScreen,
  panel: Size,
  visible: Box,
  before: Side = 'below',
): ScreenPoint & { side: Side } {
  const x = within((card.left + card.right - panel.width) / 2, panel.width, [
    visible.left,
    visible.right,
  ]);
  const below = card.bottom + GAP;
  const above = card.top - card.nameHeight - GAP - panel.height;
  const inside = (y: number) => within(y, panel.height, [visible.top, visible.bottom]);
  const places: Record<Side, number> = {
    below: clamp(inside(below), Math.min(card.top, below), below),
    above: clamp(inside(above), above, Math.max(above, card.bottom - panel.height)),
  };
  const covered = (y: number) =>
    Math.max(0, Math.min(card.bottom, y + panel.height) - Math.max(card.top, y));
  const other = before === 'below' ? 'above' : 'below';
  const isInTheWay = covered(places[before]) > (card.bottom - card.top) * MOST_COVERED;
  const side = isInTheWay && covered(places[other]) < covered(places[before]) ? other : before;
  return {
    x: Math.round(clamp(x, card.left - panel.width, card.right)),
    y: Math.round(places[side]),
    side,
  };
}

/** As far inside as it fits, with some air to the edges. */
export const within = (start: number, length: number, [from, to]: readonly [number, number]) =>
  clamp(start, from + EDGE, Math.max(from + EDGE, to - EDGE - length));
