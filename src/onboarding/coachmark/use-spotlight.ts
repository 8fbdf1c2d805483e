import { type RefObject, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import type { Size } from '../../document/viewport.ts';
import type { Rect } from './geometry.ts';
import type { CoachmarkLayer } from './layer.ts';

interface Seen {
  target?: Rect;
  beside?: Rect;
  view: Size;
  card: Size;
  /** The light is on its way to another target. With one that moves by itself it keeps up. */
  isGliding: boolean;
}

const UNMEASURED: Size = { width: 360, height: 270 };
/** A little longer than it is on its way. */
const GLIDE_MS = 250;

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
  }));

  useLayoutEffect(() => {
    if (!isOpen) return;
    layer.open();
    return layer.close;
  }, [isOpen, layer]);

  useLayoutEffect(() => {
    if (!isOpen) return;
    let before = '';
    let element: Element | null = null;
    let since = 0;
    /** Nothing while all is as it was. */
    const look = (): Seen | undefined => {
      const found = find(selector);
      const target = rectOf(found);
      layer.keepAbove(target ? found : null);
      const places = {
        target,
        beside: rectOf(find(besideSelector)),
        view: { width: window.innerWidth, height: window.innerHeight },
        card: sizeOf(card.current),
      };
      if (found !== element) since = performance.now();
      element = found;
      const now = JSON.stringify(places);
      if (now === before) return undefined;
      before = now;
      return { ...places, isGliding: performance.now() - since < GLIDE_MS };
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
