import { clamp } from '../../../shared/clamp.ts';
import type { DoodleStroke, PenPoint } from '../model/doodles.ts';
import type { Size } from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';
import { longSideUnits } from './picture-space.ts';
import { flattenStrokePath, isCurved } from './stroke-curve.ts';

export interface Line {
  from: Point;
  to: Point;
  /** Half of the line's width. */
  reach: number;
}

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** The place and form of a stroke, in shares of the picture's longer side. */
interface StrokeShape {
  picture: Size;
  start: Point | undefined;
  /** A box that contains the whole stroke with its width. */
  box: Box;
  /** The stroke as straight lines: thousands for a long curve, so only few strokes are asked for them. */
  lines(): readonly Line[];
}

const shapes = new WeakMap<DoodleStroke, StrokeShape>();

/** The shape of a stroke. It is kept, since an eraser asks for it again with each move. */
export function shapeOf(stroke: DoodleStroke, picture: Size): StrokeShape {
  const known = shapes.get(stroke);
  if (known?.picture === picture) return known;
  const places = stroke.points.map(longSideUnits(picture).scaled);
  let lines: readonly Line[] | undefined;
  const shape: StrokeShape = {
    picture,
    start: places[0],
    // A curve never leaves the area between its points.
    box: grown(boxAround(places.map((at) => ({ from: at, to: at }))), widestOf(stroke) / 2),
    lines: () => {
      lines ??= linesOf(stroke, picture);
      return lines;
    },
  };
  shapes.set(stroke, shape);
  return shape;
}

const widestOf = (stroke: DoodleStroke) =>
  isCurved(stroke)
    ? stroke.size
    : stroke.points.reduce((widest, { width }) => Math.max(widest, width), 0);

export const grown = ({ left, top, right, bottom }: Box, by: number): Box => ({
  left: left - by,
  top: top - by,
  right: right + by,
  bottom: bottom + by,
});

function linesOf(stroke: DoodleStroke, picture: Size) {
  const { scaled } = longSideUnits(picture);
  const path = flattenStrokePath(stroke);
  return path.slice(path.length > 1 ? 1 : 0).map((point, index): Line => {
    const before = path[index] as PenPoint;
    return { from: scaled(before), to: scaled(point), reach: (before.width + point.width) / 4 };
  });
}

/** Whether a disc around the point touches the stroke. */
export function strokeHitsPoint(stroke: DoodleStroke, point: Point, radius: number, picture: Size) {
  const { lines, box } = shapeOf(stroke, picture);
  const at = longSideUnits(picture).scaled(point);
  return (
    at.x >= box.left - radius &&
    at.x <= box.right + radius &&
    at.y >= box.top - radius &&
    at.y <= box.bottom + radius &&
    lines().some(({ from, to, reach }) => segmentDistance(at, from, to) <= radius + reach)
  );
}

/** So many edges of a lasso share a box. */
const EDGES_IN_RUN = 32;

/** The ids of the strokes inside the lasso or close to it. */
export function selectStrokesInLasso(
  strokes: readonly DoodleStroke[],
  lasso: readonly Point[],
  tolerance: number,
  picture: Size,
) {
  if (lasso.length < 3) return [];
  const corners = lasso.map(longSideUnits(picture).scaled);
  const edges = corners.map((to, index) => ({ from: corners.at(index - 1) as Point, to }));
  const area = boxAround(edges);
  // A lasso may have thousands of edges, so those far away are left out together.
  const runs = Array.from({ length: Math.ceil(edges.length / EDGES_IN_RUN) }, (_, run) => {
    const part = edges.slice(run * EDGES_IN_RUN, (run + 1) * EDGES_IN_RUN);
    return { box: boxAround(part), edges: part.map((edge) => ({ edge, box: boxAround([edge]) })) };
  });
  const isNearEdge = (line: Line) => {
    const distance = tolerance + line.reach;
    const box = boxAround([line]);
    return runs.some(
      (run) =>
        areWithin(distance, box, run.box) &&
        run.edges.some(
          (one) => areWithin(distance, box, one.box) && linesDistance(line, one.edge) <= distance,
        ),
    );
  };
  return strokes
    .filter((stroke) => {
      const { start, lines, box } = shapeOf(stroke, picture);
      // A stroke that begins outside can only come in across an edge.
      return (
        start &&
        areWithin(tolerance, box, area) &&
        (pointInPolygon(start, edges) || lines().some(isNearEdge))
      );
    })
    .map(({ id }) => id);
}

export function boxAround(lines: readonly Edge[]): Box {
  const box = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (const { from, to } of lines) {
    box.left = Math.min(box.left, from.x, to.x);
    box.top = Math.min(box.top, from.y, to.y);
    box.right = Math.max(box.right, from.x, to.x);
    box.bottom = Math.max(box.bottom, from.y, to.y);
  }
  return box;
}

/** Whether the boxes are no further apart than this in either direction. */
export const areWithin = (distance: number, a: Box, b: Box) =>
  a.left - b.right <= distance &&
  b.left - a.right <= distance &&
  a.top - b.bottom <= distance &&
  b.top - a.bottom <= distance;

type Edge = Pick<Line, 'from' | 'to'>;

function segmentDistance(point: Point, from: Point, to: Point) {
  const [x, y] = [to.x - from.x, to.y - from.y];
  const length = x * x + y * y;
  const along = length && clamp(((point.x - from.x) * x + (point.y - from.y) * y) / length, 0, 1);
  return Math.hypot(point.x - from.x - along * x, point.y - from.y - along * y);
}

function linesDistance(a: Edge, b: Edge) {
  if (side(a, b.from) * side(a, b.to) < 0 && side(b, a.from) * side(b, a.to) < 0) return 0;
  return Math.min(
    segmentDistance(a.from, b.from, b.to),
    segmentDistance(a.to, b.from, b.to),
    segmentDistance(b.from, a.from, a.to),
    segmentDistance(b.to, a.from, a.to),
  );
}

/** Positive for points on one side of the line, negative for those on the other. */
const side = ({ from, to }: Edge, { x, y }: Point) =>
  (to.y - from.y) * (x - to.x) - (to.x - from.x) * (y - to.y);

const pointInPolygon = ({ x, y }: Point, edges: readonly Edge[]) =>
  edges.filter(
    ({ from, to }) =>
      from.y > y !== to.y > y && x < from.x + ((y - from.y) / (to.y - from.y)) * (to.x - from.x),
  ).length %
    2 ===
  1;
