import type { KeyboardEvent } from 'react';
import { ARROWS } from './arrow-keys.ts';

/**
 * Moves the focus between the matching elements by the arrow keys, to the next one in that direction.
 */
export const arrowsAmong = (selector: string) => (event: KeyboardEvent<HTMLElement>) => {
  const { key, target, currentTarget, shiftKey, ctrlKey, metaKey, altKey } = event;
  const arrow = ARROWS[key];
  const elements = [...currentTarget.querySelectorAll<HTMLElement>(selector)];
  const at = elements.indexOf(target as HTMLElement);
  if (!arrow || at < 0 || shiftKey || ctrlKey || metaKey || altKey) return;
  event.preventDefault();
  const next = arrow.x ? elements[at + arrow.x] : nearestRowAt(elements, elements[at]!, arrow.y);
  next?.focus();
};

/** The closest element in the next row above or below. */
function nearestRowAt(elements: readonly HTMLElement[], from: HTMLElement, side: number) {
  const start = from.getBoundingClientRect();
  const placed = elements.flatMap((element) => {
    const { left, top } = element.getBoundingClientRect();
    const down = (top - start.top) * side;
    return down > start.height / 2 ? { element, down, aside: Math.abs(left - start.left) } : [];
  });
  placed.sort((a, b) => a.down - b.down || a.aside - b.aside);
  return placed[0]?.element;
}
