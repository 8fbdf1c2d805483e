import { cancelPointers } from '../surface/follow-pointer.ts';

const LONG_MS = 500;
/** A finger that moved no further than this, in pixels, is holding still. */
const STILL_DISTANCE = 10;

/**
 * Opens the context menu for a finger that holds still. Some systems send a `contextmenu` event for that
 * too, earlier or later; only the first of the two opens the menu.
 */
export function followLongPress(element: HTMLElement) {
  const listening = new AbortController();
  let start: PointerEvent | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isAnswered = false;
  const stop = () => clearTimeout(timer);

  const ask = () => {
    const { target, clientX, clientY } = start as PointerEvent;
    isAnswered = true;
    cancelPointers();
    const place = { clientX, clientY, bubbles: true, cancelable: true };
    target?.dispatchEvent(new MouseEvent('contextmenu', place));
  };
  const on = (type: string, listener: (event: PointerEvent) => void) =>
    element.addEventListener(type, listener as EventListener, {
      capture: true,
      signal: listening.signal,
    });

  on('pointerdown', (event) => {
    stop();
    isAnswered = false;
    const isOnControl =
      (event.target as Element).closest('button, input, textarea, video') !== null;
    if (event.pointerType !== 'touch' || !event.isPrimary || isOnControl) return;
    start = event;
    timer = setTimeout(ask, LONG_MS);
  });
  on('pointermove', ({ clientX, clientY }) => {
    const distance = start && Math.hypot(clientX - start.clientX, clientY - start.clientY);
    if (distance && distance > STILL_DISTANCE) stop();
  });
  on('pointerup', stop);
  on('pointercancel', stop);
  on('contextmenu', (event) => {
    stop();
    if (!event.isTrusted || !isAnswered) return;
    event.preventDefault();
    event.stopPropagation();
  });
  return () => {
    stop();
    listening.abort();
  };
}
