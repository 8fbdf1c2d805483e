/*
 * Steers an open menu by the keyboard. A listener on the window finds the menu around the focused
 * element and moves the focus among its enabled entries, while the two callbacks open and close
 * submenus. Keys without a meaning here, such as Enter on a plain entry, pass on.
 */
import { useEffect, useState } from 'react';
import { closeMenu, useOpenMenu } from '../activity/menu-store.ts';

export const entriesOf = (menu: Element) =>
  [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]')].filter(
    (entry) => entry.ariaDisabled !== 'true',
  );

const isSubmenuEntry = (element: Element | null): element is HTMLElement =>
  element?.getAttribute('aria-haspopup') === 'menu';

/** Handles the keys of an open menu, which then don't reach the canvas. */
export function useMenuKeys(
  openSubmenu: (entry: HTMLElement) => void,
  closeSubmenu: () => HTMLElement | undefined,
) {
  // Read during the first render, since a panel mounted with it takes the focus only in a layout
  // effect, after rendering.
  const [before] = useState(() => document.activeElement as HTMLElement | null);
  useEffect(
    () =>
      useOpenMenu.subscribe(({ menu }) => {
        // Focus that has already moved out of the menu is left where it is.
        const hasFocus = document.activeElement?.closest('[role="menu"]');
        if (!menu && hasFocus) before?.focus({ preventScroll: true });
      }),
    [before],
  );
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // A menu that is fading out handles no keys.
      if (!useOpenMenu.getState().menu || !handle(event)) return;
      event.preventDefault();
      event.stopPropagation();
    };
    const handle = ({ key }: KeyboardEvent) => {
      const active = document.activeElement;
      const menu = active?.closest('[role="menu"]');
      const entries = menu ? entriesOf(menu) : [];
      const index = entries.indexOf(active as HTMLElement);
      // Wraps around: with 5 entries, 5 % 5 is 0, the first, and -1 stays -1, which `at` reads as
      // the last.
      const focus = (next: number) => entries.at(next % Math.max(1, entries.length))?.focus();

      if (key === 'ArrowDown') focus(index + 1);
      else if (key === 'ArrowUp') focus(index < 0 ? -1 : index - 1);
      else if (key === 'Home') focus(0);
      else if (key === 'End') focus(-1);
      else if (key === 'Escape' || key === 'ArrowLeft') {
        // With a submenu's opener returned, Escape goes back one level only. ArrowLeft without one
        // does nothing, but still counts as handled.
        const opener = closeSubmenu();
        if (opener) opener.focus();
        else if (key === 'Escape') closeMenu();
      } else if (key === 'Tab') closeMenu();
      else if (['ArrowRight', 'Enter', ' '].includes(key) && isSubmenuEntry(active)) {
        openSubmenu(active);
      } else return false;
      return true;
    };
    // Listening on the window, it gets the keys before the canvas's shortcuts do.
    window.addEventListener('keydown', onKey, { capture: true });
    return () => window.removeEventListener('keydown', onKey, { capture: true });
  }, [openSubmenu, closeSubmenu]);
}
