import { clamp } from '../../../shared/clamp.ts';
import type { ScreenPoint } from '../../document/places/points.ts';
import type { Size } from '../../document/places/viewport.ts';

const MARGIN = 8;
const GAP = 8;

export interface Placement {
  left: number;
  top: number;
  /** The corner at the pointer, from which the menu grows. */
  origin: `${'top' | 'bottom'}-${'left' | 'right'}`;
}

const keepInside = (start: number, length: number, available: number) =>
  clamp(start, MARGIN, Math.max(MARGIN, available - length - MARGIN));

/** The menu's place at a point, on the side where there is room. */
export function placeContextMenu({ x, y }: ScreenPoint, menu: Size, window: Size): Placement {
  const flipsLeft = x + menu.width + MARGIN > window.width;
  const flipsUp = y + menu.height + MARGIN > window.height;
  return {
    left: keepInside(flipsLeft ? x - menu.width - GAP : x, menu.width, window.width),
    top: keepInside(flipsUp ? y - menu.height - GAP : y, menu.height, window.height),
    origin: `${flipsUp ? 'bottom' : 'top'}-${flipsLeft ? 'right' : 'left'}`,
  };
}

/** The submenu's place beside its menu, with its middle at the height of the entry that opened it. */
export function placeFlyout(
  parent: { left: number; right: number },
  middle: number,
  flyout: Size,
  window: Size,
): Placement {
  const right = parent.right + GAP;
  const flipsLeft = right + flyout.width + MARGIN > window.width;
  return {
    left: keepInside(
      flipsLeft ? parent.left - flyout.width - GAP : right,
      flyout.width,
      window.width,
    ),
    top: keepInside(middle - flyout.height / 2, flyout.height, window.height),
    origin: flipsLeft ? 'top-right' : 'top-left',
  };
}
