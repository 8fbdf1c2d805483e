import { useEffect } from 'react';

/** Pinching inside a window marked `data-modal-touch-lock` is that window's own affair. */
export const isModalTouchLockTarget = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-modal-touch-lock="true"]') !== null;

/** While active, a pinch inside such a window never zooms the whole page. */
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
