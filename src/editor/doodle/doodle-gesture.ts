import type { PointerEvent as ReactPointerEvent } from 'react';
import type { Editor } from '../editor-context.tsx';
import { followPointer } from '../follow-pointer.ts';
import type { EditGesture } from '../model/edit-session.ts';

/** A gesture on the picture, from the press until the release. */
export interface DoodleGesture {
  follow(events: readonly PointerEvent[]): void;
  /** Called at the end, before the undo step is recorded. */
  finish?(): void;
  /** Called at the end in any case, also after a cancelled gesture. */
  clear?(): void;
  /** Called after the undo step was recorded. */
  afterwards?(): void;
}

interface DoodleGestureOptions {
  isNewPicture?: boolean;
  outlastsPinch?: boolean;
}

/** A press that moves less, in pixels, is a click. */
const CLICK_DISTANCE = 4;

/**
 * Starts a gesture that follows the pointer until its release. Its changes are one undo step. Another
 * change of the edit may end it early. A click that closes a menu changes nothing else.
 */
export function startPointerGesture(
  { session, view }: Editor,
  event: ReactPointerEvent,
  options: DoodleGestureOptions,
  begin: (gesture: EditGesture) => DoodleGesture,
) {
  event.preventDefault();
  event.stopPropagation();
  // Ends a running animation of the view, so that the pointer hits the place that it sees.
  view.move('still');
  const gesture = session.beginGesture({
    ...options,
    onOver() {
      stop();
      drawing.clear?.();
    },
  });
  const drawing = begin(gesture);
  let isForMenu = document.querySelector('[popover="auto"]:popover-open') !== null;
  const cancel = () => {
    gesture.cancel();
    drawing.clear?.();
  };
  const stop = followPointer(event, {
    onMove(move) {
      const distance = Math.hypot(move.clientX - event.clientX, move.clientY - event.clientY);
      if (distance >= CLICK_DISTANCE) isForMenu = false;
      // All positions of the pointer since the last frame.
      drawing.follow(move.getCoalescedEvents());
    },
    onEnd() {
      if (isForMenu) return cancel();
      drawing.finish?.();
      gesture.end();
      drawing.clear?.();
      drawing.afterwards?.();
    },
    onCancel: cancel,
  });
}
