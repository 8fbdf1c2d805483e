import { clamp } from '../../../shared/clamp.ts';
import { NAME_HEIGHT } from './node-size.ts';
import type { Box } from './points.ts';

/** The space that is left around cards. The name of the lower one stands there, too. */
export const CARD_GAP = 48;

export interface Way {
  dx: number;
  dy: number;
}

const STAY: Way = { dx: 0, dy: 0 };
export const EVERYWHERE: Box = {
  left: Number.NEGATIVE_INFINITY,
  top: Number.NEGATIVE_INFINITY,
  right: Number.POSITIVE_INFINITY,
  bottom: Number.POSITIVE_INFINITY,
};

export interface RoomWishes {
  area?: Box | undefined;
  leastGap?: number;
  gap?: number;
}

/**
 * The shortest way that brings a box to a place in this area where it covers none of the others. Undefined if
 * there is none. It stays where it is unless another is nearer beside it than `leastGap`. Elsewhere, it keeps the distance
 * `gap` from all others.
 */
export function findRoom(
  box: Box,
  taken: readonly Box[],
  { area = EVERYWHERE, leastGap = 0, gap = CARD_GAP }: RoomWishes = {},
): Way | undefined {
  const limits = {
    left: area.left - box.left,
    top: area.top - box.top,
    right: area.right - box.right,
    bottom: area.bottom - box.bottom,
  };
  if (limits.left > limits.right || limits.top > limits.bottom) return undefined;
  const isInside = limits.left <= 0 && limits.right >= 0 && limits.top <= 0 && limits.bottom >= 0;
  if (isInside && !waysOnto(taken, box, leastGap, NAME_HEIGHT).some((ways) => holds(ways, STAY)))
    return STAY;

  const blocked = waysOnto(taken, box, gap, Math.max(gap, NAME_HEIGHT));
  const straight = clamp(0, limits.left, limits.right);
  // The nearest place is above or below, or right beside one of the others.
  const edges = new Set(blocked.flatMap(({ left, right }) => [right, left]));
  const columns = [straight, ...edges]
    .filter((dx) => dx >= limits.left && dx <= limits.right)
    .sort((a, b) => Math.abs(a) - Math.abs(b));
  const start = clamp(0, limits.top, limits.bottom);
  let nearest: Way | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const dx of columns) {
    if (Math.abs(dx) >= least) break;
    const inColumn = blocked.filter(({ left, right }) => dx > left && dx < right);
    for (const dy of [wayDown(start, inColumn), wayUp(start, inColumn)]) {
      const length = Math.hypot(dx, dy);
      if (dy < limits.top || dy > limits.bottom || length >= least) continue;
      least = length;
      nearest = { dx, dy };
    }
  }
  return nearest;
}

function wayDown(dy: number, blocked: Box[]) {
  let free = dy;
  for (const { top, bottom } of blocked.sort((a, b) => a.top - b.top))
    if (free > top && free < bottom) free = bottom;
  return free;
}

function wayUp(dy: number, blocked: Box[]) {
  let free = dy;
  for (const { top, bottom } of blocked.sort((a, b) => b.bottom - a.bottom))
    if (free > top && free < bottom) free = top;
  return free;
}

/** For each of the others, the ways on which the box would come upon it, or nearer than these distances. */
const waysOnto = (others: readonly Box[], box: Box, beside: number, above: number): Box[] =>
  others.map(({ left, top, right, bottom }) => ({
    left: left - box.right - beside,
    top: top - box.bottom - above,
    right: right - box.left + beside,
    bottom: bottom - box.top + above,
  }));

const holds = ({ left, top, right, bottom }: Box, { dx, dy }: Way) =>
  dx > left && dx < right && dy > top && dy < bottom;
