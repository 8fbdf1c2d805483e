import type { MouseEvent } from 'react';

/**
 * Opens or closes the popover of the pressed button, and tells at once whether it is open now. The browser's
 * own event comes only later, and the next key may be faster.
 */
export function togglePopover(
  press: MouseEvent<HTMLElement>,
  popover: HTMLElement,
  tell: (isOpen: boolean) => void,
) {
  press.preventDefault();
  // The second click of a double click would close what the first has opened.
  if (press.detail === 2 && popover.matches(':popover-open')) return;
  tell(popover.togglePopover({ source: press.currentTarget }));
}
