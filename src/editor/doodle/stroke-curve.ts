import { clamp } from '../../../shared/clamp.ts';
import type { DoodleStroke, PenPoint } from '../model/doodles.ts';

const SAMPLES_PER_POINT = 8;

/**
 * Converts a setting from 0 to 100 into a strength from 0 to 1, which rises fastest at the beginning.
 */
export const easeResponse = (value: number) => 1 - (1 - clamp(value / 100, 0, 1)) ** 2;

/** Moves each point towards its neighbours, except the first and the last one. */
export function smoothStrokePoints(points: readonly PenPoint[], smoothing: number) {
  const strength = easeResponse(smoothing);
  if (strength === 0) return points;
  return points.map((point, index) => {
    const [before, after] = [points[index - 1], points[index + 1]];
    if (!before || !after) return point;
    const eased = (side: 'x' | 'y') =>
      point[side] + (strength * (before[side] - 2 * point[side] + after[side])) / 4;
    return { ...point, x: eased('x'), y: eased('y') };
  });
}

/** Whether the stroke is drawn as a curve and not as straight lines. */
export const isCurved = ({ brush, flattened, points }: DoodleStroke) =>
  brush === 'smooth' && !flattened && points.length > 1;

interface Bend {
  control: PenPoint;
  /** The middle between this control point and the next. */
  end: PenPoint;
}

/** The curve of a smooth stroke, from its first point to its last. The last piece is a straight line. */
export function curveOf({ points, smoothing }: DoodleStroke) {
  const eased = smoothStrokePoints(points, smoothing);
  const bends = eased.slice(1, -1).map((control, index): Bend => {
    const next = eased[index + 2] as PenPoint;
    return { control, end: between(control, next, 0.5) };
  });
  return { start: eased[0] as PenPoint, bends, end: eased.at(-1) as PenPoint };
}

export const between = (a: PenPoint, b: PenPoint, part: number): PenPoint => ({
  x: a.x + (b.x - a.x) * part,
  y: a.y + (b.y - a.y) * part,
  time: a.time + (b.time - a.time) * part,
  pressure: a.pressure + (b.pressure - a.pressure) * part,
  width: a.width + (b.width - a.width) * part,
});

/** The points of the stroke as it is drawn; a curve is split into short lines. */
export function flattenStrokePath(stroke: DoodleStroke): readonly PenPoint[] {
  if (!isCurved(stroke)) return stroke.points;
  const { start, bends, end } = curveOf(stroke);
  const path = [start];
  let from = start;
  for (const { control, end } of bends) {
    for (let step = 1; step <= SAMPLES_PER_POINT; step++) {
      const part = step / SAMPLES_PER_POINT;
      path.push(between(between(from, control, part), between(control, end, part), part));
    }
    from = end;
  }
  path.push(end);
  return path.map((point) => ({ ...point, width: stroke.size }));
}
