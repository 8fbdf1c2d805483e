import { clamp } from '../../../shared/clamp.ts';
import type { Size } from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';

export const MAGNIFICATION = 2;

/** The offset and scale of the picture within its pane. */
interface Place {
  offset: Point;
  scale: number;
}

export interface ComparedView {
  frame: Size;
  pane: Size;
  pan: Point;
  zoom: number;
}

/**
 * The picture's place when it is magnified around this point, which stays where it is. The point goes
 * from 0 to 1 in both directions.
 */
export function magnify({ frame, pane, pan, zoom }: ComparedView, point: Point): Place {
  const scale = zoom * MAGNIFICATION;
  const along = (axis: keyof Point, side: keyof Size) => {
    const spot = (point[axis] - 0.5) * pane[side];
    const reach = Math.max(0, (frame[side] * scale - pane[side]) / 2);
    return clamp(spot - (spot - pan[axis]) * MAGNIFICATION, -reach, reach);
  };
  return { offset: { x: along('x', 'width'), y: along('y', 'height') }, scale };
}
