import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { Size } from '../../document/places/viewport.ts';
import type { Rect } from './geometry.ts';
import type { CoachmarkLayer } from './layer.ts';

interface Seen {
  target?: Rect;
  /** The rectangles that the card is placed beside, once they have stopped moving. */
  stand?: { target?: Rect; beside?: Rect };
  view: Size;
  card: Size;
  /**
   * Whether the highlight is moving to another target. It follows a target that moves by itself without
   * delay.
   */
  isGliding: boolean;
  isCardGliding: boolean;
}

const UNMEASURED: Size = { width: 360, height: 270 };
/** A little longer than the animation of the highlight. */
const GLIDE_MS = 250;
/** How long the next target may take to appear, before the lesson is shown without one. */
const GRACE_MS = 250;
/** The longest time to wait for a new target that is still moving. */
const ARRIVAL_MS = 800;
/** A target that has not moved for this long has arrived. */
const REST_MS = 50;

/** Follows the target, the window and the card in every frame while the lesson is open. */
export function useSpotlight(
  isOpen: boolean,
  selector: string | undefined,
  besideSelector: string | undefined,
  layer: CoachmarkLayer,
  card: RefObject<HTMLElement | null>,
) {
  const [seen, setSeen] = useState<Seen>(() => ({
    view: { width: window.innerWidth, height: window.innerHeight },
    card: UNMEASURED,
    isGliding: false,
    isCardGliding: false,
  }));
  const shown = useRef(seen);

  useLayoutEffect(() => {
    if (!isOpen) return;
    layer.open();
    return layer.close;
  }, [isOpen, layer]);

  useLayoutEffect(() => {
    if (!isOpen) return;
    let element: Element | null = null;
    let foundAt = 0;
    let movedAt = 0;
    let lostAt: number | undefined;
    /** The new measurements; undefined when nothing has changed. */
    const look = (): Seen | undefined => {
      const now = performance.now();
      const before = shown.current;
      const found = find(selector);
      const target = rectOf(found);
      layer.keepAbove(target ? found : null);
      lostAt = target ? undefined : (lostAt ?? now);
      const isAwaited = selector !== undefined && before.target !== undefined;
      if (lostAt !== undefined && isAwaited && now - lostAt < GRACE_MS) return undefined;

      if (found !== element) foundAt = movedAt = now;
      else if (!isEqual(target, before.target)) movedAt = now;
      element = found;
      const isArriving = now - foundAt < ARRIVAL_MS;
      const isUnderWay = target && isArriving && now - movedAt < REST_MS;
      const places = {
        target,
        stand:
          isUnderWay && before.stand
            ? before.stand
            : { target, beside: rectOf(find(besideSelector)) },
        view: { width: window.innerWidth, height: window.innerHeight },
        card: sizeOf(card.current),
      };
      const { isGliding: _, isCardGliding: __, ...placesBefore } = before;
      if (isEqual(places, placesBefore)) return undefined;
      const isGliding = movedAt === foundAt && now - foundAt < GLIDE_MS;
      shown.current = { ...places, isGliding, isCardGliding: isArriving };
      return shown.current;
    };
    const first = look();
    if (first) setSeen(first);
    let frame = requestAnimationFrame(function follow() {
      frame = requestAnimationFrame(follow);
      const next = look();
      // Rendered at once, so that the highlight moves in the same frame as its target.
      if (next) flushSync(() => setSeen(next));
    });
    return () => cancelAnimationFrame(frame);
  }, [isOpen, selector, besideSelector, layer, card]);

  return seen;
}

const isEqual = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

const find = (selector: string | undefined) => (selector ? document.querySelector(selector) : null);

function rectOf(element: Element | null): Rect | undefined {
  if (!element) return undefined;
  const { top, left, width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0 ? { top, left, width, height } : undefined;
}

function sizeOf(card: HTMLElement | null): Size {
  const { width = 0, height = 0 } = card?.getBoundingClientRect() ?? {};
  return { width: width || UNMEASURED.width, height: height || UNMEASURED.height };
}
