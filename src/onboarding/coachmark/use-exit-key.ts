import { useEffect, useEffectEvent } from 'react';
import { isDragging, useGestures } from '../../canvas/activity/gesture-store.ts';
import { isBystander, ownsKeys } from '../../ui/key-target.ts';

/** Escape ends the lesson, wherever the focus is, unless something else uses the key. */
export function useExitKey(isOpen: boolean, onExit: (() => void) | undefined) {
  const exit = useEffectEvent(() => onExit?.());
  useEffect(() => {
    if (!isOpen) return;
    let waiting: ReturnType<typeof setTimeout>;
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.repeat) return;
      if (isTaken(event.target)) return;
      // Other handlers run first. They cancel the event when they have used the key.
      waiting = setTimeout(() => {
        if (!event.defaultPrevented) exit();
      });
    };
    window.addEventListener('keydown', onKey, { capture: true });
    return () => {
      clearTimeout(waiting);
      window.removeEventListener('keydown', onKey, { capture: true });
    };
  }, [isOpen]);
}

/** Whether Escape belongs to something else: an open menu or window, a text field, or a drag. */
function isTaken(target: EventTarget | null) {
  const top = [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1);
  return (
    document.querySelector('[popover="auto"]:popover-open') !== null ||
    // Some windows close only by their button, so they don't use Escape.
    (top !== undefined && top.getAttribute('closedby') !== 'none') ||
    (ownsKeys(target) && !isBystander(target)) ||
    isDragging(useGestures.getState())
  );
}
