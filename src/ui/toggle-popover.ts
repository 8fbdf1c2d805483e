import type { MouseEvent } from 'react';

/**
 * Opens or closes the popover of the pressed button, and tells at once whether it is open now. The browser's
 * own event comes only later, and the next key may be faster. If the press has left the focus where it was,
 * the popover gets it, and gives it back when it closes.
 */
export function togglePopover(
  press: MouseEvent<HTMLElement>,
  popover: HTMLElement,
  tell: (isOpen: boolean) => void,
) {
  press.preventDefault();
  // The second click of a double click would close what the first has opened.
  if (press.detail === 2 && popover.matches(':popover-open')) return;
  const isOpen = popover.togglePopover({ source: press.currentTarget });
  tell(isOpen);
  const hasFocus = [press.currentTarget, popover].some((one) =>
    one.contains(document.activeElement),
  );
  if (isOpen && !hasFocus) popover.focus({ preventScroll: true, focusVisible: false });
}
