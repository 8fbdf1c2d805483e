/**
 * Keeps open menus open after a press on the card. The browser closes them at any press outside, so they
 * are opened again before the next frame is drawn.
 */
export function keepMenusOpen() {
  const menus = document.querySelectorAll<HTMLElement>('[popover="auto"]:popover-open');
  if (menus.length === 0) return;
  const listening = new AbortController();
  const onEnd = ({ type }: Event) => {
    listening.abort();
    for (const menu of type === 'click' ? menus : []) {
      if (menu.isConnected && !menu.matches(':popover-open')) menu.showPopover();
    }
  };
  // Browsers close menus at different times, some at `pointerup` and some after it, but all before
  // `click`.
  for (const type of ['click', 'auxclick', 'pointercancel', 'pointerdown']) {
    window.addEventListener(type, onEnd, { capture: true, signal: listening.signal });
  }
}
