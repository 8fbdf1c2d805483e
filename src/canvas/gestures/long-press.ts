import { cancelPointers } from './follow-pointer.ts';

const LONG_MS = 500;
/** A finger that rests still trembles. */
const STILL_DISTANCE = 10;

/**
 * A finger has no right button: held still, it asks for the menu. Systems differ in whether and when
 * they tell of it themselves, so theirs counts only where it comes first.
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
