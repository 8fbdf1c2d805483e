import { type Point, type Seen, type SeenCard, selectedIn } from './seen.ts';

/** What somebody expects of a deed. All that isn't named stays as it was. */
export interface Expected {
  selected?: string[];
  /** How far these cards go, in units of the canvas. */
  moved?: { ids: string[] } & Point;
  gone?: string[];
  /** The cards that find a new order beside each other. */
  arranged?: string[];
  /** The cards that get another width. */
  resized?: string[];
  /** What a card says differently afterwards. */
  says?: Record<string, SeenCard['says']>;
  /** The prompt in the panel of the selected card, if it has changed. */
  prompt?: string;
  /** The connections that come. */
  lines?: string[];
  /** The names of the groups, if they change. */
  groups?: string[];
  /** The place in the window at which a new card comes, or "near" for any that covers no other card. */
  added?: Point | 'near';
  /** The new card may lie partly outside the window, as the one that it is a copy of. */
  mayStickOut?: boolean;
  /** The view may move, to show what is not wholly in sight. */
  mayViewMove?: boolean;
}

/** The rounding of places that are neither whole pixels nor whole units. */
const NEAR = 1.5;
/** In units of the canvas. */
export const widthOf = ({ box }: SeenCard, { view }: Seen) =>
  Math.round((box.right - box.left) / view.zoom);
const isNear = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y) <= NEAR;

/** Tells where the window shows something else than was expected. */
export function compare(before: Seen, after: Seen, expected: Expected) {
  const { selected, moved, gone = [], added, mayViewMove, mayStickOut } = expected;
  const { arranged = [], resized = [] } = expected;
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
    const way = moved?.ids.includes(id) ? moved : { x: 0, y: 0 };
    const place = { x: card.x + way.x, y: card.y + way.y };
    if (now && !isNear(now, place) && !arranged.includes(id))
      faults.push(`${id} is at ${tell(now)} instead of ${tell(place)}`);
    const wider = now ? widthOf(now, after) - widthOf(card, before) : 0;
    if (Math.abs(wider) > NEAR && !resized.includes(id)) faults.push(`${id} is wider by ${wider}`);
  }

  for (const [id, { says }] of Object.entries(before.cards)) {
    const now = after.cards[id]?.says;
    const wanted = { ...says, ...expected.says?.[id] };
    for (const part of ['name', 'text', 'counter'] as const) {
      // A card that is shown small says less.
      const isTold = now?.[part] !== undefined && wanted[part] !== undefined;
      if (isTold && now[part] !== wanted[part])
        faults.push(`the ${part} of ${id} is "${now[part]}" instead of "${wanted[part]}"`);
    }
  }
  if (expected.prompt !== undefined && after.prompt !== expected.prompt)
    faults.push(`the prompt is "${after.prompt}" instead of "${expected.prompt}"`);
  const chosen = selectedIn(after);
  const groups = expected.groups ?? before.groups;
  // A group that is selected with other cards has no frame of its own.
  const mayLackFrame = [before, after].some((seen) => selectedIn(seen).length > 2);
  if (`${after.groups}` !== `${groups}` && gone.length === 0 && !mayLackFrame)
    faults.push(`the groups are "${after.groups}" instead of "${groups}"`);

  if (after.playing.length > 1) faults.push(`${after.playing.join(' and ')} play at once`);
  for (const id of after.playing) {
    // The player of a sound appears under the pointer, so people can stop it there.
    const canBeStopped = chosen.includes(id) || after.cards[id]?.type.startsWith('Audio');
    if (!canBeStopped && id !== after.hovered) faults.push(`${id} plays on`);
  }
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

  // Only the connections of selected cards are drawn.
  const isSameChoice = `${chosen}` === `${selectedIn(before)}`;
  const lines = [...(isSameChoice ? before.lines : []), ...(expected.lines ?? [])];
  for (const line of lines) if (!after.lines.includes(line)) faults.push(`no line ${line}`);
  for (const line of isSameChoice ? after.lines : [])
    if (!lines.includes(line)) faults.push(`the line ${line} came unasked`);

  const wanted = selected ?? (added ? fresh : undefined);
  if (wanted && `${chosen.toSorted()}` !== `${wanted.toSorted()}`)
    faults.push(`selected is ${chosen.join(' and ') || 'nothing'}`);
  const { owner, keeper } = after.keys;
  const isWithOther = owner ? owner !== chosen[0] : keeper !== undefined;
  if (chosen.length === 1 && wanted && isWithOther)
    faults.push(`the keys are with ${owner ?? keeper}`);
  return faults;
}

function* judgePlace(card: SeenCard, wanted: Point | 'near', before: Seen, after: Seen) {
  const { left, top, right, bottom } = card.box;
  if (wanted !== 'near') {
    const { x, y } = wanted;
    const isThere = x >= left - NEAR && x <= right + NEAR && y >= top - NEAR && y <= bottom + NEAR;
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
