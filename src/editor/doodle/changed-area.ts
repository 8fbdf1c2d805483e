import type { DoodleObject, DoodleStroke } from '../model/doodles.ts';
import type { Size } from '../model/geometry.ts';
import { areWithin, type Box, boxAround, grown, shapeOf } from './hit-tests.ts';
import { longSideUnits } from './picture-space.ts';

/** The margin around strokes in pixels, for their soft edges and their curves. */
const EDGE_PX = 2;

const isStroke = (object: DoodleObject) => object.kind === 'stroke';

/**
 * The box in which the drawing changes when some objects are removed and others added, in pixels of the
 * picture. Undefined if there are texts among them, because their area isn't known.
 */
export function changedArea(
  removed: readonly DoodleObject[],
  added: readonly DoodleObject[],
  picture: Size,
): Box | undefined {
  const [before, after] = [removed.filter(isStroke), added.filter(isStroke)];
  const strokes = [...before, ...after];
  if (strokes.length === 0 || strokes.length < removed.length + added.length) return undefined;
  const ids = new Set(before.map(({ id }) => id));
  // An eraser cuts strokes into new ones with the same points, except around the cut.
  const areCut = after.length > 0 && after.every(({ id }) => !ids.has(id));
  const cut = areCut ? boxOfCuts(before, after, picture) : undefined;
  return inPixels(cut ?? boxAround(strokes.flatMap((one) => cornersOf(one, picture))), picture);
}

export function isInArea(object: DoodleObject, area: Box, picture: Size) {
  return (
    object.kind !== 'stroke' || areWithin(0, inPixels(shapeOf(object, picture).box, picture), area)
  );
}

function cornersOf(stroke: DoodleStroke, picture: Size) {
  const { left, top, right, bottom } = shapeOf(stroke, picture).box;
  return [{ from: { x: left, y: top }, to: { x: right, y: bottom } }];
}

/** The box around the cuts: around all lines with a point that exists only before or only after them. */
function boxOfCuts(before: readonly DoodleStroke[], after: readonly DoodleStroke[], picture: Size) {
  const pointsOf = (strokes: readonly DoodleStroke[]) =>
    new Set(strokes.flatMap(({ points }) => points));
  const [old, left] = [pointsOf(before), pointsOf(after)];
  const { scaled } = longSideUnits(picture);
  let reach = 0;
  const lines = [...before, ...after].flatMap(({ points }) =>
    points.flatMap((to, index) => {
      const from = points[index - 1] ?? to;
      const isShared = [from, to].every((point) => old.has(point) && left.has(point));
      if (isShared) return [];
      reach = Math.max(reach, from.width, to.width);
      return [{ from: scaled(from), to: scaled(to) }];
    }),
  );
  if (lines.length === 0) return undefined;
  return grown(boxAround(lines), reach);
}

function inPixels({ left, top, right, bottom }: Box, { width, height }: Size): Box {
  const longerSide = Math.max(width, height);
  return {
    left: left * longerSide - EDGE_PX,
    top: top * longerSide - EDGE_PX,
    right: right * longerSide + EDGE_PX,
    bottom: bottom * longerSide + EDGE_PX,
  };
}
