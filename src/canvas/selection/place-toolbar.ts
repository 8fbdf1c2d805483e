import { clamp } from '../../../shared/clamp.ts';
import type { Box, ScreenPoint } from '../../document/places/points.ts';
import type { Size } from '../../document/places/viewport.ts';
import { clampInside } from '../controls/place-panel.ts';

const GAP = 2;
/** Leaves room for the handle at the lower right corner of the frame. */
const GAP_BELOW = 20;

/**
 * How much higher the frame is drawn when zoomed out, to include the titles of its nodes. Must match
 * `--rise` in `selection.module.css`.
 */
const riseOf = (zoom: number) => 24 * zoom * Math.max(0, 1 / clamp(zoom, 0.5, 1.5) - 1);

/** The size of the group's name over the left end of the frame. */
const NAME = { width: 140, height: 26 };

/**
 * The toolbar's place over the right end of the frame, or below it where it would cover the titles of the
 * cards. It is inside the view while any part of the frame is.
 */
export function placeToolbar(
  frame: Box & { hasName?: boolean },
  bar: Size,
  visible: Box,
  zoom: number,
): ScreenPoint {
  const x = clampInside(frame.right - bar.width, bar.width, [visible.left, visible.right]);
  const isOverName = frame.hasName && frame.right - frame.left < bar.width + NAME.width;
  const top = frame.top - riseOf(zoom) - (isOverName ? NAME.height : 0);
  const above = top - GAP - bar.height;
  const below = frame.bottom + GAP_BELOW;
  const insideY = (y: number) => clampInside(y, bar.height, [visible.top, visible.bottom]);
  const hasRoomBelow = insideY(above) > above && insideY(below) === below;
  return {
    x: clamp(x, frame.left - bar.width, frame.right),
    y: hasRoomBelow ? below : clamp(insideY(above), above, Math.max(above, frame.bottom)),
  };
}
