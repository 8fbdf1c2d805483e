import type { DoodleStroke, PenPoint } from '../model/doodles.ts';
import type { Size } from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';
import { strokeHitsPoint } from './hit-tests.ts';
import { longSideUnits } from './picture-space.ts';
import { between, flattenStrokePath } from './stroke-curve.ts';

/** The strokes without the parts inside a disc. An untouched stroke stays the same object. */
export const splitStrokesAtPoint = (
  strokes: readonly DoodleStroke[],
  center: Point,
  radius: number,
  picture: Size,
) => strokes.flatMap((stroke) => splitStroke(stroke, center, radius, picture));

/** Cuts a stroke so that the round ends of its pieces just touch the disc. */
function splitStroke(
  stroke: DoodleStroke,
  center: Point,
  radius: number,
  picture: Size,
): readonly DoodleStroke[] {
  if (!strokeHitsPoint(stroke, center, radius, picture)) return [stroke];
  const pieces: PenPoint[][] = [];
  const path = flattenStrokePath(stroke);
  path.slice(1).forEach((to, index) => {
    const from = path[index] as PenPoint;
    const reach = radius + (from.width + to.width) / 4;
    for (const [start, end] of outsideDisc(from, to, center, reach, picture)) {
      if (start > 0 || !pieces.length || pieces.at(-1)?.at(-1) !== from) {
        pieces.push([start > 0 ? between(from, to, start) : from]);
      }
      pieces.at(-1)?.push(end < 1 ? between(from, to, end) : to);
    }
  });
  return pieces.map((points) => ({
    ...stroke,
    id: crypto.randomUUID(),
    points,
    ...(stroke.brush === 'smooth' && { flattened: true }),
  }));
}

type Part = readonly [start: number, end: number];

/** The parts of a line outside a disc: none, one or two. */
function outsideDisc(
  from: Point,
  to: Point,
  center: Point,
  radius: number,
  picture: Size,
): readonly Part[] {
  const { scaled } = longSideUnits(picture);
  const [a, b, c] = [from, to, center].map(scaled) as [Point, Point, Point];
  const along = { x: b.x - a.x, y: b.y - a.y };
  const away = { x: a.x - c.x, y: a.y - c.y };
  // Solves the quadratic equation for the points at the distance of the radius.
  const length = along.x ** 2 + along.y ** 2;
  const half = along.x * away.x + along.y * away.y;
  const rest = away.x ** 2 + away.y ** 2 - radius ** 2;
  if (length === 0) return rest > 0 ? [[0, 1]] : [];
  const root = half ** 2 - length * rest;
  if (root <= 0) return [[0, 1]];
  const enters = (-half - Math.sqrt(root)) / length;
  const leaves = (-half + Math.sqrt(root)) / length;
  if (leaves <= 0 || enters >= 1) return [[0, 1]];
  return (
    [
      [0, enters],
      [leaves, 1],
    ] as const
  ).filter(([start, end]) => end - start > 1e-9);
}
