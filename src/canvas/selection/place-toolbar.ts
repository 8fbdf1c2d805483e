import { clamp } from '../../../shared/clamp.ts';
import type { Box, ScreenPoint } from '../../document/places/points.ts';
import type { Size } from '../../document/places/viewport.ts';
import { within } from '../controls/place-panel.ts';

const GAP = 2;

/** From afar a frame reaches up to the names of its nodes, as its style says too. */
const riseOf = (zoom: number) => 24 * zoom * Math.max(0, 1 / clamp(zoom, 0.5, 1.5) - 1);

/** The name of a group stands over the left end of its frame. */
const NAME = { width: 140, height: 26 };

/** Over the right end of the frame, and in view for as long as any of the frame is. */
export function placeToolbar(
  frame: Box & { hasName?: boolean },
  bar: Size,
  visible: Box,
  zoom: number,
): ScreenPoint {
  const x = within(frame.right - bar.width, bar.width, [visible.left, visible.right]);
  const isOverName = frame.hasName && frame.right - frame.left < bar.width + NAME.width;
  const top = frame.top - riseOf(zoom) - (isOverName ? NAME.height : 0);
  const above = top - GAP - bar.height;
  const y = within(above, bar.height, [visible.top, visible.bottom]);
  return {
    x: clamp(x, frame.left - bar.width, frame.right),
    y: clamp(y, above, Math.max(above, frame.bottom)),
  };
}
