import type { PointerEvent as ReactPointerEvent } from 'react';
import type { Editor } from '../editor-context.tsx';
import { followPointer } from '../follow-pointer.ts';
import type { EditGesture } from '../model/edit-session.ts';

/** What a hand does on the picture, from the press until it is lifted. */
export interface Drawing {
  follow(events: readonly PointerEvent[]): void;
  /** Before the step is recorded. */
  finish?(): void;
  /** Whether it was finished or not. */
  clear?(): void;
  /** When it was finished and recorded. */
  afterwards?(): void;
}

/** Whatever is done until the pointer is lifted is one step to undo. */
export function hold(
  { session, view }: Editor,
  event: ReactPointerEvent,
  options: { isNewPicture?: boolean; outlastsPinch?: boolean },
  begin: (gesture: EditGesture) => Drawing,
) {
  event.preventDefault();
  event.stopPropagation();
  // What still glides into its place would be missed.
  view.move('still');
  const gesture = session.beginGesture({
    ...options,
    onOver() {
      stop();
      drawing.clear?.();
    },
  });
  const drawing = begin(gesture);
  const stop = followPointer(event, {
    onMove: (move) => drawing.follow(samplesOf(move)),
    onEnd() {
      drawing.finish?.();
      gesture.end();
      drawing.clear?.();
      drawing.afterwards?.();
    },
    onCancel() {
      gesture.cancel();
      drawing.clear?.();
    },
  });
}

/** Every place where the pointer was since the last frame; an event that a program made has none. */
function samplesOf(event: PointerEvent) {
  const samples = event.getCoalescedEvents();
  return samples.length > 0 ? samples : [event];
}
