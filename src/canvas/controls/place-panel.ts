import { clamp } from '../../../shared/clamp.ts';
import { NAME_HEIGHT } from '../../document/places/node-size.ts';
import { type Box, boxesMeet, type ScreenPoint } from '../../document/places/points.ts';
import type { Size } from '../../document/places/viewport.ts';

const GAP = 12;
const EDGE = 12;
/** The height of the player's controls at the lower edge of a clip, in canvas units. */
const PLAYER_HEIGHT = 72;
/** The least width beside a card in which the controls can still be used. */
const NARROWEST = 260;
/** How much of its card a panel may cover while it stays on its side. */
const MOST_COVERED = 0.25;

/**
 * How much worse it is to cover its own card or a bar of the window than a neighbour. The player is covered with
 * its card, and so counts twice.
 */
const IN_USE = 8;
/**
 * What it costs to lie elsewhere than in the middle below the card, in square pixels of a neighbour. `askew` is
 * neither below nor beside it, where the panel seems to belong to another card.
 */
const AWAY = {
  below: 0,
  above: 4000,
  right: 16_000,
  left: 18_000,
  onConnector: 8000,
  askew: 20_000,
  aPixel: 20,
};
/** What another side must spare, so that a panel doesn't move for little. */
const CHANGE_OF_SIDE = 8000;

/** The scale that keeps a control on the canvas between 80 and 100 percent of its size on the screen. */
export const getControlZoomScale = (zoom: number) => clamp(zoom, 0.8, 1) / zoom;

/**
 * How far a connector and the gap after it reach out from a card on the screen. Its middle moves away as
 * the zoom grows, but between 50 and 150 percent the button keeps its size.
 */
const getConnectorReach = (zoom: number) => 68 * zoom + (20 * zoom) / clamp(zoom, 0.5, 1.5) + 4;

export type Side = 'below' | 'above' | 'right' | 'left';

interface CardOnScreen extends Box {
  zoom: number;
  hasPlayer?: boolean;
}

interface PanelSize extends Size {
  /** Its height where it has to be narrower. */
  heightAt(width: number): number;
}

interface PanelRoom {
  surface: Box;
  /** The bars and panels that float above the canvas. */
  overlays: readonly Box[];
  /** The largest part of the surface that they leave free. */
  visible: Box;
  /** The other cards. */
  neighbours: readonly Box[];
}

interface Place extends Box {
  side: Side;
  /** What it costs to lie there, before anything is covered. */
  away: number;
}

/**
 * The panel's place on the screen: below its card, or where it hides less of the card, its neighbours
 * and the bars of the window. While `isSteady`, it stays on its side unless it would cover much of the
 * card.
 */
export function placePanel(
  card: CardOnScreen,
  panel: PanelSize,
  room: PanelRoom,
  before?: Side,
  isSteady = false,
): ScreenPoint & { side: Side; width?: number } {
  const isInSight = boxesMeet(card, room.surface);
  // Between the bars there is often more room than in the part that none of them touches.
  const places = [room.surface, room.visible].flatMap((surface) => [
    ...placesInRow('below', card, panel, { ...room, surface }, isInSight, isSteady),
    ...placesInRow('above', card, panel, { ...room, surface }, isInSight, isSteady),
    ...(isInSight ? placesBeside('right', card, panel, surface) : []),
    ...(isInSight ? placesBeside('left', card, panel, surface) : []),
  ]);
  const stays = (place: Place) =>
    place.side === before && covered(place, card) <= area(card) * MOST_COVERED;
  const steady = isSteady ? places.filter(stays) : [];
  const named = { ...card, top: card.top - NAME_HEIGHT * card.zoom };
  const player = { ...card, top: card.bottom - (card.hasPlayer ? PLAYER_HEIGHT * card.zoom : 0) };
  const coveredOf = (place: Place, boxes: readonly Box[]) =>
    sum(boxes.map((box) => covered(place, box)));
  const costOf = (place: Place) =>
    place.away +
    (before && before !== place.side ? CHANGE_OF_SIDE : 0) +
    coveredOf(place, [named, player, ...room.overlays]) * IN_USE +
    coveredOf(place, room.neighbours);
  const { left, top, right, side } = cheapest(steady.length > 0 ? steady : places, costOf);
  const width = right - left < panel.width ? { width: right - left } : {};
  return { x: Math.round(left), y: Math.round(top), side, ...width };
}

/** Places below or above the card: in its middle, or between what lies on both sides. */
function placesInRow(
  side: 'below' | 'above',
  card: CardOnScreen,
  panel: PanelSize,
  { surface, overlays, neighbours }: PanelRoom,
  isInSight: boolean,
  isSteady: boolean,
): Place[] {
  const middle = (card.left + card.right) / 2;
  /** The middle of what is seen of the card. The panel lies there, so that one sees where it belongs. */
  const seen = (Math.max(card.left, surface.left) + Math.min(card.right, surface.right)) / 2;
  /** Keeps the panel near its card. It leaves the window with the card, but stays out from under panels. */
  const stayClose = (x: number, width: number) => {
    // At rest, what is left in the window would seem to belong to another card.
    if (!isInSight && !isSteady && card.left >= surface.right) return card.left;
    if (!isInSight && !isSteady && card.right <= surface.left) return card.right - width;
    if (!isInSight) return clamp(x, card.left - width, card.right);
    const most = Math.max(card.right + GAP, surface.left + EDGE);
    return clamp(x, Math.min(card.left - GAP, surface.right - EDGE) - width, most);
  };
  const placeAt = (x: number, width: number): Place => {
    const height = width < panel.width ? panel.heightAt(width) : panel.height;
    const above = card.top - NAME_HEIGHT * card.zoom - GAP - height;
    const start = side === 'below' ? card.bottom + GAP : above;
    const inside = clampInside(start, height, [surface.top, surface.bottom]);
    const top =
      side === 'below'
        ? clamp(inside, Math.min(card.top, start), start)
        : clamp(inside, start, Math.max(start, card.bottom - height));
    const fit = clampInside(x, width, [surface.left, surface.right]);
    const left = stayClose(fit, width);
    const isAskew = left >= card.right || left + width <= card.left;
    const away =
      AWAY[side] + Math.abs(left + width / 2 - middle) * AWAY.aPixel + (isAskew ? AWAY.askew : 0);
    return { left, top, right: left + width, bottom: top + height, side, away };
  };
  const widest = Math.max(NARROWEST, surface.right - surface.left - 2 * EDGE);
  const homeWidth = Math.min(panel.width, widest);
  const home = placeAt(middle - homeWidth / 2, homeWidth);
  const row = { ...home, left: surface.left, right: surface.right };
  const inRow = [...overlays, ...neighbours].filter((box) => boxesMeet(box, row));
  const isBeside = (box: Box) => box.right <= seen || box.left >= seen;
  // Between close neighbours there may be no room, but still some beside a button of the window.
  const obstacles = [inRow, inRow.filter(isBeside), overlays.filter((box) => inRow.includes(box))];
  const between = obstacles
    .flatMap((boxes) => freeStretches(boxes, [surface.left + EDGE, surface.right - EDGE]))
    .flatMap(([from, to]) => {
      const width = Math.min(panel.width, to - from);
      const x = clamp(middle - width / 2, from, to - width);
      const place = placeAt(x, width);
      // A stretch far from the card is of no use.
      return place.left === x ? place : [];
    });
  return [home, ...between];
}

/** What the boxes leave free between two points of a row, where it is wide enough for the controls. */
function freeStretches(boxes: readonly Box[], [start, end]: readonly [number, number]) {
  const stretches: [from: number, to: number][] = [];
  let from = start;
  for (const { left, right } of boxes.toSorted((a, b) => a.left - b.left)) {
    stretches.push([from, Math.min(end, left - GAP)]);
    from = Math.max(from, right + GAP);
  }
  stretches.push([from, end]);
  return stretches.filter(([left, right]) => right - left >= NARROWEST);
}

/** Places beside the card, for one that leaves no room below and above. */
function placesBeside(
  side: 'right' | 'left',
  card: CardOnScreen,
  panel: PanelSize,
  surface: Box,
): Place[] {
  const space = side === 'right' ? surface.right - card.right : card.left - surface.left;
  return [getConnectorReach(card.zoom), GAP].flatMap((gap) => {
    const width = Math.min(panel.width, space - gap - EDGE);
    if (width < NARROWEST) return [];
    const height = width < panel.width ? panel.heightAt(width) : panel.height;
    const left = side === 'right' ? card.right + gap : card.left - gap - width;
    const top = clampInside(card.top, height, [surface.top, surface.bottom]);
    const away = AWAY[side] + (gap === GAP ? AWAY.onConnector : 0);
    return { left, top, right: left + width, bottom: top + height, side, away };
  });
}

const area = (box: Box) => (box.right - box.left) * (box.bottom - box.top);

/** How many square pixels of a box another one covers. */
function covered(by: Box, box: Box) {
  const width = Math.min(by.right, box.right) - Math.max(by.left, box.left);
  const height = Math.min(by.bottom, box.bottom) - Math.max(by.top, box.top);
  return Math.max(0, width) * Math.max(0, height);
}

const sum = (numbers: readonly number[]) => numbers.reduce((all, one) => all + one, 0);

function cheapest(places: readonly Place[], costOf: (place: Place) => number): Place {
  const [first, ...others] = places.map((place) => ({ place, cost: costOf(place) }));
  return others.reduce((best, next) => (next.cost < best.cost ? next : best), first!).place;
}

/** Moves a stretch inside these limits, as far as it fits, with a margin at the edges. */
export const clampInside = (start: number, length: number, [from, to]: readonly [number, number]) =>
  clamp(start, from + EDGE, Math.max(from + EDGE, to - EDGE - length));
