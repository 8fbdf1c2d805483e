/*
 * Returns key and blur handlers that gather arrow presses into one session gesture. The first
 * press that changes something begins it, repeated ones show newer snapshots in it, and releasing
 * a key or losing the focus ends it.
 */
import type { KeyboardEvent } from 'react';
import { ARROWS } from '../ui/arrow-keys.ts';
import type { EditGesture, EditSession } from './model/edit-session.ts';
import type { EditSnapshot } from './model/snapshot.ts';
import type { Point } from './view-layout.ts';

/**
 * Changes the focused control by the arrow keys. Holding a key is one undo step, however long it lasts.
 */
export function createArrowGesture(
  session: EditSession,
  change: (snapshot: EditSnapshot, arrow: Point, event: KeyboardEvent) => EditSnapshot | undefined,
) {
  let gesture: EditGesture | undefined;
  const end = () => {
    gesture?.end();
    gesture = undefined;
  };
  return {
    onKeyDown(event: KeyboardEvent) {
      const arrow = ARROWS[event.key];
      const next = arrow && change(session.store.getState().snapshot, arrow, event);
      // Other keys, and arrows for which `change` gives nothing, keep their usual effect.
      if (!next) return;
      event.preventDefault();
      event.stopPropagation();
      // Once the session reports the gesture as over, the reference is dropped, so the next press
      // begins a new one.
      gesture ??= session.beginGesture({
        onOver: () => {
          gesture = undefined;
        },
      });
      gesture.show(next);
    },
    onKeyUp: end,
    onBlur: end,
  };
}
