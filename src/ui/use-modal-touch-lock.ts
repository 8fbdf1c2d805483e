import { useEffect } from 'react';

/**
 * Whether the element is in a window that handles pinching itself, marked by `data-modal-touch-lock`.
 */
export const isModalTouchLockTarget = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-modal-touch-lock="true"]') !== null;

/** While active, pinching inside such a window doesn't zoom the page. */
export function useModalTouchLock(isActive: boolean) {
  useEffect(() => {
    if (!isActive) return;
    const listening = new AbortController();
    const keepPageStill = (event: Event) => {
      const isPinch = !('touches' in event) || (event as TouchEvent).touches.length > 1;
      if (isPinch && event.cancelable && isModalTouchLockTarget(event.target)) {
        event.preventDefault();
      }
    };
    for (const event of ['touchmove', 'gesturestart', 'gesturechange', 'gestureend']) {
      const { signal } = listening;
      document.addEventListener(event, keepPageStill, { capture: true, passive: false, signal });
    }
    return () => listening.abort();
  }, [isActive]);
}
