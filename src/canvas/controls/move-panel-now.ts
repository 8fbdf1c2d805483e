const DOUBLE_CLICK_MS = 500;
const SAME_PLACE_PX = 8;
const PRESS_EVENTS = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'];

interface Press {
  currentTarget: HTMLElement;
  clientX: number;
  clientY: number;
}

/**
 * Lets a panel make room for its card immediately after a button in it was pressed. Panels otherwise
 * wait until no second click can miss the button; here that click is ignored wherever it lands.
 */
export function movePanelNow({ currentTarget, clientX, clientY }: Press) {
  const ignore = (event: Event) => {
    const { clientX: x, clientY: y } = event as MouseEvent;
    if (Math.hypot(x - clientX, y - clientY) > SAME_PLACE_PX) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const listening = new AbortController();
  const { signal } = listening;
  for (const type of PRESS_EVENTS) window.addEventListener(type, ignore, { capture: true, signal });
  setTimeout(() => listening.abort(), DOUBLE_CLICK_MS);
  // To the panel it looks as if the pointer had left.
  const panel = currentTarget.closest('[data-testid="node-controls"]');
  panel?.dispatchEvent(new PointerEvent('pointerleave'));
}
