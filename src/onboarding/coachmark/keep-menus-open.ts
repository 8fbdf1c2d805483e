/**
 * The browser closes menus at any press beside them. A press on the card is no farewell to the menu that
 * the lesson points into: it is open again before anything is drawn.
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
  // This relies on menus being closed before `click`: some browsers do it at `pointerup`, others after it.
  for (const type of ['click', 'auxclick', 'pointercancel', 'pointerdown']) {
    window.addEventListener(type, onEnd, { capture: true, signal: listening.signal });
  }
}
