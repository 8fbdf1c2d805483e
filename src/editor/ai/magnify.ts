import { clamp } from '../../../shared/clamp.ts';
import type { Size } from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';

export const MAGNIFICATION = 2;

/** Where the picture lies in a pane. */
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

/** What lies under the point stays there; told from 0 to 1 on either side of the pane. */
export function magnify({ frame, pane, pan, zoom }: ComparedView, point: Point): Place {
  const scale = zoom * MAGNIFICATION;
  const along = (axis: keyof Point, side: keyof Size) => {
    const spot = (point[axis] - 0.5) * pane[side];
    const reach = Math.max(0, (frame[side] * scale - pane[side]) / 2);
    return clamp(spot - (spot - pan[axis]) * MAGNIFICATION, -reach, reach);
  };
  return { offset: { x: along('x', 'width'), y: along('y', 'height') }, scale };
}
