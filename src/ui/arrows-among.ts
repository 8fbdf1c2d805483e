import type { KeyboardEvent } from 'react';
import { ARROWS } from './arrow-keys.ts';

/** Arrow keys lead from one of these elements to the next on that side, however they are laid out. */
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

/** Of the next row above or below, the element that stands closest. */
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
