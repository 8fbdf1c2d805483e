import type { MouseEvent } from 'react';

/**
 * Opens or closes the popover of the pressed button, and answers whether it is open now. The browser's own
 * event comes only later, and the next key may be faster.
 */
export function togglePopover(press: MouseEvent<HTMLElement>, popover: HTMLElement) {
  press.preventDefault();
  return popover.togglePopover({ source: press.currentTarget });
}
