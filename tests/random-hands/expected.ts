import { type Point, type Seen, type SeenCard, selectedIn } from './seen.ts';

/** What somebody expects of a deed. All that isn't named stays as it was. */
export interface Expected {
  selected?: string[];
  /** How far a card goes, in units of the canvas. */
  moved?: { id: string } & Point;
  gone?: string[];
  /** The place in the window at which a new card comes, or "near" for any that covers no other card. */
  added?: Point | 'near';
  /** The new card may lie partly outside the window, as the one that it is a copy of. */
  mayStickOut?: boolean;
  /** The view may move, to show what is not wholly in sight. */
  mayViewMove?: boolean;
}

/** The rounding of places that are neither whole pixels nor whole units. */
const NEAR = 1.5;
const isNear = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y) <= NEAR;

/** Tells where the window shows something else than was expected. */
export function compare(before: Seen, after: Seen, expected: Expected) {
  const { selected, moved, gone = [], added, mayViewMove, mayStickOut } = expected;
  const faults: string[] = [];
  if (after.isInGesture) faults.push('a gesture goes on');
  const isSameView = isNear(before.view, after.view) && before.view.zoom === after.view.zoom;
  if (!isSameView && !mayViewMove)
    faults.push(`the view went from ${tell(before.view)} to ${tell(after.view)}`);

  for (const [id, card] of Object.entries(before.cards)) {
    const now = after.cards[id];
    // Cards far from the window aren't drawn.
    if (!now && !gone.includes(id) && card.isInSight && isSameView) faults.push(`${id} is gone`);
    if (now && gone.includes(id)) faults.push(`${id} is still there`);
    const way = moved?.id === id ? moved : { x: 0, y: 0 };
    const place = { x: card.x + way.x, y: card.y + way.y };
    if (now && !isNear(now, place))
      faults.push(`${id} is at ${tell(now)} instead of ${tell(place)}`);
  }

  const chosen = selectedIn(after);
  // After the view has moved, it shows cards that weren't drawn before. The added one is selected.
  const fresh = Object.keys(after.cards).filter(
    (id) => !before.cards[id] && (isSameView || chosen.includes(id)),
  );
  if (added) {
    const card = after.cards[fresh[0] ?? ''];
    if (!card || fresh.length > 1) faults.push(`${fresh.length} new cards came instead of one`);
    else if (!card.isInSight && !mayStickOut) faults.push(`the new card is out of sight`);
    else faults.push(...judgePlace(card, added, before, after));
  } else if (isSameView && fresh.length > 0) faults.push(`${fresh} came unasked`);

  const wanted = selected ?? (added ? fresh : undefined);
  if (wanted && `${chosen.toSorted()}` !== `${wanted.toSorted()}`)
    faults.push(`selected is ${chosen.join(' and ') || 'nothing'}`);
  return faults;
}

function* judgePlace(card: SeenCard, wanted: Point | 'near', before: Seen, after: Seen) {
  const { left, top, right, bottom } = card.box;
  if (wanted !== 'near') {
    const { x, y } = wanted;
    // A card is kept free of others together with the room that its result will take.
    const lowest = Math.max(bottom, top + right - left);
    const isThere = x >= left - NEAR && x <= right + NEAR && y >= top - NEAR && y <= lowest + NEAR;
    const isSameView = isNear(before.view, after.view);
    if (isSameView && !isThere) yield `the new card is at ${tell({ x: left, y: top })}`;
    return;
  }
  for (const [id, { box }] of Object.entries(after.cards)) {
    if (!before.cards[id]) continue;
    const isCovered =
      box.left < right - NEAR &&
      box.right > left + NEAR &&
      box.top < bottom - NEAR &&
      box.bottom > top + NEAR;
    if (isCovered) yield `the new card covers ${id}`;
  }
}

const tell = ({ x, y, zoom }: Point & { zoom?: number }) =>
  `${Math.round(x)}, ${Math.round(y)}${zoom ? ` at ${Math.round(zoom * 100)} %` : ''}`;
