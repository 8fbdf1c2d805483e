import type { Size } from '../../document/places/viewport.ts';

/** A rectangle in pixels of the window. */
export type Rect = { top: number; left: number } & Size;

/** The least distance between the card and the edges of the window. */
const MARGIN = 16;
/** The distance between the card and the highlighted element. */
const GAP = 16;
const FILLS_VIEW = 0.8;
const LEAST_CUT: Size = { width: 220, height: 160 };
const SMALL_TARGET = 48;

/**
 * If the limits contradict each other in a small window, the lower one counts, so that the upper left
 * corner is visible.
 */
const within = (value: number, least: number, most: number) =>
  Math.max(least, Math.min(value, most));

export const isSmallTarget = ({ width, height }: Size) => Math.min(width, height) <= SMALL_TARGET;

/** The smallest rectangle that contains both. */
function boundingRect(one: Rect, other: Rect | undefined): Rect {
  if (!other) return one;
  const top = Math.min(one.top, other.top);
  const left = Math.min(one.left, other.left);
  const right = Math.max(one.left + one.width, other.left + other.width);
  const bottom = Math.max(one.top + one.height, other.top + other.height);
  return { top, left, width: right - left, height: bottom - top };
}

/**
 * The part of the target to highlight. One that fills the window is cut, so that the card has room
 * beside it.
 */
export function fitSpotlightTarget(
  target: Rect | undefined,
  view: Size,
  card: Size,
): Rect | undefined {
  if (!target) return undefined;
  const fillsView =
    target.width >= FILLS_VIEW * view.width && target.height >= FILLS_VIEW * view.height;
  if (!fillsView) return target;

  const left = within(target.left, MARGIN, view.width - MARGIN);
  const right = within(target.left + target.width, MARGIN, view.width - MARGIN);
  const top = within(target.top, MARGIN, view.height - MARGIN);
  const bottom = within(target.top + target.height, MARGIN, view.height - MARGIN);
  const width = Math.max(1, right - left);
  const height = Math.max(1, bottom - top);
  const room = {
    width: view.width - card.width - 2 * MARGIN - GAP,
    height: view.height - card.height - 2 * MARGIN - GAP,
  };
  if (room.width >= LEAST_CUT.width) {
    return { top, left, width: within(width, LEAST_CUT.width, room.width), height };
  }
  if (room.height >= LEAST_CUT.height) {
    return { top, left, width, height: within(height, LEAST_CUT.height, room.height) };
  }
  return { top, left, width, height: within(height, 1, 0.45 * view.height) };
}

/** The frame around the target. It is drawn inside the target where there is no room outside. */
export function padSpotlightRect(
  target: Rect,
  view: Size,
  padding = isSmallTarget(target) ? 6 : 8,
): Rect {
  const { top, left, width, height } = target;
  const rooms = [top, left, view.width - left - width, view.height - top - height];
  const isInside =
    rooms.filter((room) => room < padding).length >= 2 ||
    height >= FILLS_VIEW * view.height ||
    width >= FILLS_VIEW * view.width;
  const by = isInside ? -padding : Math.max(0, Math.min(padding, ...rooms));
  const edges = {
    top: Math.round(top - by),
    left: Math.round(left - by),
    right: Math.round(left + width + by),
    bottom: Math.round(top + height + by),
  };
  return {
    top: edges.top,
    left: edges.left,
    width: Math.max(1, edges.right - edges.left),
    height: Math.max(1, edges.bottom - edges.top),
  };
}

/**
 * Places the card to the right of the target, or else to its left, below or above. Without a target it
 * is in the middle of the window. Where there is no room beside both, the card leaves the target in
 * sight, or else at least `beside`.
 */
export function placeCoachmarkCard(
  target: Rect | undefined,
  view: Size,
  card: Size,
  beside?: Rect,
) {
  const most = {
    left: view.width - card.width - MARGIN,
    top: view.height - card.height - MARGIN,
  };
  const clamped = ({ left, top }: { left: number; top: number }) => ({
    left: within(left, MARGIN, most.left),
    top: within(top, MARGIN, most.top),
  });
  if (!target) {
    return clamped({
      left: (view.width - card.width) / 2,
      top: (view.height - card.height) / 2,
    });
  }

  const placesAround = (taken: Rect) => {
    const right = taken.left + taken.width;
    const bottom = taken.top + taken.height;
    const aligned = clamped(taken);
    return [
      { left: right + GAP, top: aligned.top, room: view.width - right },
      { left: taken.left - GAP - card.width, top: aligned.top, room: taken.left },
      { left: aligned.left, top: bottom + GAP, room: view.height - bottom },
      { left: aligned.left, top: taken.top - GAP - card.height, room: taken.top },
    ];
  };
  const isInView = ({ left, top }: { left: number; top: number }) =>
    left >= MARGIN && left <= most.left && top >= MARGIN && top <= most.top;
  const around = placesAround(target);
  const widest = () => around.reduce((best, place) => (place.room > best.room ? place : best));
  const places = [
    ...placesAround(boundingRect(target, beside)),
    ...around,
    ...(beside ? placesAround(beside) : []),
  ];
  return clamped(places.find(isInView) ?? widest());
}
