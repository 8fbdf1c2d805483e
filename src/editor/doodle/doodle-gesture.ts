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

/** Starts a gesture whose changes are one undo step. Another change of the edit may end it early. */
export function startDoodleGesture(
  { session, view }: Editor,
  options: DoodleGestureOptions,
  begin: (gesture: EditGesture) => DoodleGesture,
  onOver: () => void,
) {
  // Ends a running animation of the view, so that the pointer hits the place that it sees.
  view.move('still');
  const gesture = session.beginGesture({
    ...options,
    onOver() {
      onOver();
      drawing.clear?.();
    },
  });
  const drawing = begin(gesture);
  return {
    follow: drawing.follow,
    end() {
      drawing.finish?.();
      gesture.end();
      drawing.clear?.();
      drawing.afterwards?.();
    },
    cancel() {
      gesture.cancel();
      drawing.clear?.();
    },
  };
}

/** Starts a gesture that follows the pointer and ends with its release. */
export function startPointerGesture(
  editor: Editor,
  event: ReactPointerEvent,
  options: DoodleGestureOptions,
  begin: (gesture: EditGesture) => DoodleGesture,
) {
  event.preventDefault();
  event.stopPropagation();
  const { follow, end, cancel } = startDoodleGesture(editor, options, begin, () => stop());
  const stop = followPointer(event, {
    onMove: (move) => follow(samplesOf(move)),
    onEnd: end,
    onCancel: cancel,
  });
}

/** All positions of the pointer since the last frame. Events made by code have no such list. */
function samplesOf(event: PointerEvent) {
  const samples = event.getCoalescedEvents();
  return samples.length > 0 ? samples : [event];
}
