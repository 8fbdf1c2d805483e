import { clamp } from '../model/clamp.ts';
import type { Box, ScreenPoint } from '../model/points.ts';
import type { Size } from '../model/viewport.ts';

const GAP = 12;
const EDGE = 12;

/** Keeps a control on the canvas between 0.8 and 1 of its own size on the screen. */
export const getControlZoomScale = (zoom: number) => clamp(zoom, 0.8, 1) / zoom;

/**
 * Where the panel of a card lies on the screen: under it, and inside what is visible for as long as
 * the card itself is in sight.
 */
export function placePanel(card: Box, panel: Size, visible: Box): ScreenPoint {
  const within = (start: number, length: number, from: number, to: number) =>
    clamp(start, from + EDGE, Math.max(from + EDGE, to - EDGE - length));
  const x = within(
    (card.left + card.right - panel.width) / 2,
    panel.width,
    visible.left,
    visible.right,
  );
  const below = card.bottom + GAP;
  const y = within(below, panel.height, visible.top, visible.bottom);
  return {
    x: Math.round(clamp(x, card.left - panel.width, card.right)),
    y: Math.round(clamp(y, Math.min(card.top, below), below)),
  };
}
