import { useEffect, useEffectEvent } from 'react';
import { isDragging, useGestures } from '../../canvas/gestures/gesture-store.ts';
import { isBystander, ownsKeys } from '../../ui/key-target.ts';

/** Escape ends the lesson wherever the keys are, unless it ends something else. */
export function useExitKey(isOpen: boolean, onExit: (() => void) | undefined) {
  const exit = useEffectEvent(() => onExit?.());
  useEffect(() => {
    if (!isOpen) return;
    let waiting: ReturnType<typeof setTimeout>;
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.repeat || event.isComposing) return;
      if (isTaken(event.target)) return;
      // Many fields keep their keys to themselves. Whatever the key was for has said so by then.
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

/** By an open menu or window, a panel that one works in, or something that is being dragged. */
function isTaken(target: EventTarget | null) {
  const top = [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1);
  return (
    document.querySelector('[popover="auto"]:popover-open') !== null ||
    // Some windows stay until one closes them by their button.
    (top !== undefined && top.getAttribute('closedby') !== 'none') ||
    (ownsKeys(target) && !isBystander(target)) ||
    isDragging(useGestures.getState())
  );
}
