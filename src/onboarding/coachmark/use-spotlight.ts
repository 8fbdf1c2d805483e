import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { Size } from '../../document/places/viewport.ts';
import type { Rect } from './geometry.ts';
import type { CoachmarkLayer } from './layer.ts';

interface Seen {
  target?: Rect;
  /** What the card stands beside: where the target and what belongs to it have come to rest. */
  stand?: { target?: Rect; beside?: Rect };
  view: Size;
  card: Size;
  /** The light is on its way to another target. With one that moves by itself it keeps up. */
  isGliding: boolean;
  isCardGliding: boolean;
}

const UNMEASURED: Size = { width: 360, height: 270 };
/** A little longer than it is on its way. */
const GLIDE_MS = 250;
/** So long the next target may take to appear, before the lesson does without one. */
const GRACE_MS = 250;
/** So long a new target may still be carried to its place... */
const ARRIVAL_MS = 800;
/** ...which it has reached when it rests. */
const REST_MS = 50;

/** While open, follows the target, the window and the card from frame to frame. */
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
    /** Nothing while all is as it was. */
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
      // Drawn in the frame in which the target has moved, not in the one after it.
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
