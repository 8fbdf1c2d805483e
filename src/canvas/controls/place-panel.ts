import { clamp } from '../../../shared/clamp.ts';
import type { Box, ScreenPoint } from '../../document/places/points.ts';
import type { Size } from '../../document/places/viewport.ts';

const GAP = 12;
const EDGE = 12;
const MOST_COVERED = 0.25;

/** The scale that keeps a control on the canvas between 80 and 100 percent of its size on the screen. */
export const getControlZoomScale = (zoom: number) => clamp(zoom, 0.8, 1) / zoom;

export type Side = 'below' | 'above';

interface CardOnScreen extends Box {
  /** The height of the title above the card. */
  nameHeight: number;
}

/**
 * The panel's place on the screen: below its card, or above the title where there is no room below. The
 * panel stays in the visible area while its card is in it. It changes sides only when it would cover
 * much of the card, so that it doesn't jump while a person types.
 */
export function placePanel(
  card: CardOnScreen,
  panel: Size,
  visible: Box,
  before: Side = 'below',
): ScreenPoint & { side: Side } {
  const x = clampInside((card.left + card.right - panel.width) / 2, panel.width, [
    visible.left,
    visible.right,
  ]);
  const below = card.bottom + GAP;
  const above = card.top - card.nameHeight - GAP - panel.height;
  const inside = (y: number) => clampInside(y, panel.height, [visible.top, visible.bottom]);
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

/** Moves a stretch inside these limits, as far as it fits, with a margin at the edges. */
export const clampInside = (start: number, length: number, [from, to]: readonly [number, number]) =>
  clamp(start, from + EDGE, Math.max(from + EDGE, to - EDGE - length));
