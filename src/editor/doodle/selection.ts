import { clamp } from '../../../shared/clamp.ts';
import type { DoodleObject, DoodleStroke, DoodleText } from '../model/doodles.ts';
import {
  type NormalizedRect,
  normalizeAngle,
  rotatedBounds,
  type Size,
} from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';
import { longSideUnits, turnPoint } from './picture-space.ts';

type Ids = readonly string[];

const NEAR_TEXT_PX = 6;

/** The box around a text, which may be turned. */
export function textObjectBounds(text: DoodleText, picture: Size): NormalizedRect {
  const size = { width: text.width * picture.width, height: text.height * picture.height };
  const turned = rotatedBounds(size, text.rotation);
  const [width, height] = [turned.width / picture.width, turned.height / picture.height];
  return { x: text.x - width / 2, y: text.y - height / 2, width, height };
}

/**
 * Whether the point hits the text. `picture` is the size at 100 %, so that a near miss counts as a hit.
 */
export function hitTestTextObject(text: DoodleText, { x, y }: Point, picture: Size) {
  const at = turnPoint(
    { x: (x - text.x) * picture.width, y: (y - text.y) * picture.height },
    -text.rotation,
  );
  return (
    Math.abs(at.x) <= (text.width * picture.width) / 2 + NEAR_TEXT_PX &&
    Math.abs(at.y) <= (text.height * picture.height) / 2 + NEAR_TEXT_PX
  );
}

export function strokeBounds({ points, size }: DoodleStroke, picture: Size): NormalizedRect {
  const { across, down } = longSideUnits(picture);
  const reach = points.reduce((widest, { width }) => Math.max(widest, width), size) / 2;
  const span = (places: number[], margin: number) => {
    const start = clamp(Math.min(...places) - margin, 0, 1);
    return [start, clamp(Math.max(...places) + margin, 0, 1) - start] as const;
  };
  const [x, width] = span(
    points.map((point) => point.x),
    reach / across,
  );
  const [y, height] = span(
    points.map((point) => point.y),
    reach / down,
  );
  return { x, y, width, height };
}

/** The box around all selected objects. */
export function doodleSelectionBounds(
  objects: readonly DoodleObject[],
  ids: Ids,
  picture: Size,
): NormalizedRect | undefined {
  const all = objects
    .filter(({ id }) => ids.includes(id))
    .map((object) =>
      object.kind === 'text' ? textObjectBounds(object, picture) : strokeBounds(object, picture),
    );
  if (all.length === 0) return undefined;
  const x = Math.min(...all.map((bounds) => bounds.x));
  const y = Math.min(...all.map((bounds) => bounds.y));
  const right = Math.max(...all.map((bounds) => bounds.x + bounds.width));
  const bottom = Math.max(...all.map((bounds) => bounds.y + bounds.height));
  return { x, y, width: right - x, height: bottom - y };
}

/** A rectangle on the picture, turned around its middle. */
export interface SelectionFrame extends NormalizedRect {
  rotation: number;
  /** Set for a text that was written on a mirrored picture. */
  isMirrored?: boolean;
}

/**
 * The frame of the selection: for a single text its own box, turned with it, and otherwise an upright
 * box.
 */
export function selectionFrameOf(
  objects: readonly DoodleObject[],
  ids: Ids,
  picture: Size,
): SelectionFrame | undefined {
  const [object, ...others] = objects.filter(({ id }) => ids.includes(id));
  if (object?.kind === 'text' && others.length === 0) {
    const { x, y, width, height, rotation, isMirrored } = object;
    return { x: x - width / 2, y: y - height / 2, width, height, rotation, isMirrored };
  }
  const bounds = doodleSelectionBounds(objects, ids, picture);
  return bounds && { ...bounds, rotation: 0 };
}

/** Converts places within a frame, from 0 to 1 in both directions, to places on the picture and back. */
export function placesIn(
  { x, y, width, height, rotation, isMirrored }: SelectionFrame,
  picture: Size,
) {
  const along = isMirrored ? -width : width;
  const middle = { x: x + width / 2, y: y + height / 2 };
  const turned = (from: Point, degrees: number): Point => {
    const away = turnPoint({ x: from.x * picture.width, y: from.y * picture.height }, degrees);
    return { x: away.x / picture.width, y: away.y / picture.height };
  };
  return {
    middle,
    onPicture(place: Point): Point {
      const away = { x: (place.x - 0.5) * along, y: (place.y - 0.5) * height };
      const { x, y } = turned(away, rotation);
      return { x: middle.x + x, y: middle.y + y };
    },
    inFrame(point: Point): Point {
      const { x, y } = turned({ x: point.x - middle.x, y: point.y - middle.y }, -rotation);
      return { x: x / along + 0.5, y: y / height + 0.5 };
    },
  };
}

/** Shortens a move so that the box stays inside the picture. */
function keepInside({ x, y }: Point, bounds: NormalizedRect): Point {
  const within = (delta: number, start: number, length: number) =>
    clamp(delta, Math.min(0, -start), Math.max(0, 1 - start - length));
  return { x: within(x, bounds.x, bounds.width), y: within(y, bounds.y, bounds.height) };
}

const MILLIONTHS = 1_000_000;
/** Rounds coordinates, so that a stored drawing takes less space. */
const rounded = (value: number) => Math.round(value * MILLIONTHS) / MILLIONTHS;

const moved = <Placed extends Point>(placed: Placed, delta: Point): Placed => ({
  ...placed,
  x: rounded(placed.x + delta.x),
  y: rounded(placed.y + delta.y),
});

const moveObject = (object: DoodleObject, delta: Point): DoodleObject =>
  object.kind === 'text'
    ? moved(object, delta)
    : { ...object, points: object.points.map((point) => moved(point, delta)) };

export function moveDoodleSelection(
  objects: readonly DoodleObject[],
  ids: Ids,
  wanted: Point,
  picture: Size,
) {
  const bounds = doodleSelectionBounds(objects, ids, picture);
  const delta = bounds && keepInside(wanted, bounds);
  if (!delta || (delta.x === 0 && delta.y === 0)) return objects;
  return objects.map((object) => (ids.includes(object.id) ? moveObject(object, delta) : object));
}

const COPY_OFFSET = { x: 0.02, y: 0.02 };

/** Copies of the selected objects, a little to the side. */
export function copyDoodleSelection(objects: readonly DoodleObject[], ids: Ids, picture: Size) {
  const bounds = doodleSelectionBounds(objects, ids, picture);
  if (!bounds) return [];
  const delta = keepInside(COPY_OFFSET, bounds);
  return objects
    .filter(({ id }) => ids.includes(id))
    .map((object) => ({ ...moveObject(object, delta), id: crypto.randomUUID() }));
}

interface Transform {
  /** The point that stays in place. */
  origin: Point;
  scaleX?: number;
  scaleY?: number;
  /**
   * The angle, in degrees, of the axes along which the selection is scaled. `rotation` is in degrees
   * too.
   */
  lie?: number;
  rotation?: number;
}

/** Scales and turns the selected objects together. The strokes stay inside the picture. */
export function transformDoodleSelection(
  objects: readonly DoodleObject[],
  ids: Ids,
  { origin, scaleX = 1, scaleY = 1, lie = 0, rotation = 0 }: Transform,
  picture: Size,
) {
  const selected = objects.filter(({ id }) => ids.includes(id));
  const away = ({ x, y }: Point): Point => {
    const from = { x: (x - origin.x) * picture.width, y: (y - origin.y) * picture.height };
    const along = turnPoint(from, -lie);
    const at = turnPoint({ x: along.x * scaleX, y: along.y * scaleY }, lie + rotation);
    return { x: at.x / picture.width, y: at.y / picture.height };
  };
  const points = selected.flatMap((object) => (object.kind === 'stroke' ? object.points : []));
  const fit = points.map(away).reduce((least, { x, y }) => {
    return Math.min(least, roomFor(x, origin.x), roomFor(y, origin.y));
  }, 1);
  const place = <Placed extends Point>(placed: Placed): Placed => {
    const { x, y } = away(placed);
    return { ...placed, x: rounded(origin.x + x * fit), y: rounded(origin.y + y * fit) };
  };
  const transform = (object: DoodleObject): DoodleObject => {
    if (object.kind === 'text') {
      return {
        ...place(object),
        width: object.width * scaleX * fit,
        height: object.height * scaleY * fit,
        rotation: normalizeAngle(object.rotation + rotation),
        fontSize: object.fontSize * scaleY * fit,
      };
    }
    const growth = scaleX === scaleY ? scaleX * fit : 1;
    return {
      ...object,
      size: rounded(object.size * growth),
      points: object.points.map((point) => ({
        ...place(point),
        width: rounded(point.width * growth),
      })),
    };
  };
  return objects.map((object) => (selected.includes(object) ? transform(object) : object));
}

/** How many times a way from `start` fits before it reaches the edge of the picture. */
export function roomFor(way: number, start: number) {
  if (way === 0) return Number.POSITIVE_INFINITY;
  return way > 0 ? (1 - start) / way : start / -way;
}

export type LayerMove = 'send-to-back' | 'send-backward' | 'bring-forward' | 'bring-to-front';

/** Changes the order of the objects. The first one is at the bottom. */
export function reorderDoodleObjects(objects: readonly DoodleObject[], ids: Ids, move: LayerMove) {
  const isSelected = ({ id }: DoodleObject) => ids.includes(id);
  const selected = objects.filter(isSelected);
  const others = objects.filter((object) => !isSelected(object));
  if (move === 'send-to-back') return [...selected, ...others];
  if (move === 'bring-to-front') return [...others, ...selected];
  if (move === 'bring-forward') return lower(objects.toReversed(), isSelected).toReversed();
  return lower(objects, isSelected);
}

/** Moves each selected object, or each run of them, one place towards the start of the list. */
function lower(objects: readonly DoodleObject[], isSelected: (object: DoodleObject) => boolean) {
  const list = [...objects];
  for (let index = 1; index < list.length; index++) {
    const [before, object] = [list[index - 1], list[index]] as [DoodleObject, DoodleObject];
    if (isSelected(object) && !isSelected(before))
      [list[index - 1], list[index]] = [object, before];
  }
  return list;
}
