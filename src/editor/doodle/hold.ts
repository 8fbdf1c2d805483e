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

interface DrawingOptions {
  isNewPicture?: boolean;
  outlastsPinch?: boolean;
}

/** Whatever is done until it ends is one step to undo. Something else may end it first. */
export function startDrawing(
  { session, view }: Editor,
  options: DrawingOptions,
  begin: (gesture: EditGesture) => Drawing,
  onOver: () => void,
) {
  // What still glides into its place would be missed.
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

/** The same until the pointer is lifted. */
export function hold(
  editor: Editor,
  event: ReactPointerEvent,
  options: DrawingOptions,
  begin: (gesture: EditGesture) => Drawing,
) {
  event.preventDefault();
  event.stopPropagation();
  const { follow, end, cancel } = startDrawing(editor, options, begin, () => stop());
  const stop = followPointer(event, {
    onMove: (move) => follow(samplesOf(move)),
    onEnd: end,
    onCancel: cancel,
  });
}

/** Every place where the pointer was since the last frame; an event that a program made has none. */
function samplesOf(event: PointerEvent) {
  const samples = event.getCoalescedEvents();
  return samples.length > 0 ? samples : [event];
}
