import { useEffect, useState } from 'react';
import { useEditor } from './editor-context.tsx';
import type { EditGesture, EditSession } from './model/edit-session.ts';
import type { EditSnapshot } from './model/snapshot.ts';

const SLIDING_KEYS = ['Arrow', 'Page', 'Home', 'End'];

/** Makes each drag and each held key on a slider one undo step. */
function createSliderGesture(session: EditSession) {
  let heldBy: 'pointer' | 'key' | undefined;
  let gesture: EditGesture | undefined;
  const begin = () => {
    gesture ??= session.beginGesture({
      outlastsPinch: true,
      onOver() {
        gesture = undefined;
      },
    });
    return gesture;
  };
  const release = () => {
    heldBy = undefined;
    gesture?.end();
    gesture = undefined;
  };
  return {
    isHeld: () => heldBy !== undefined,
    press(by: 'pointer' | 'key') {
      heldBy ??= by;
      begin();
    },
    /** A change without a press, such as by a screen reader, is an undo step of its own. */
    change(next: (before: EditSnapshot) => EditSnapshot) {
      const { before, show } = begin();
      show(next(before));
      if (!heldBy) release();
    },
    release,
    /** Releasing a key during a drag, such as that of a shortcut, doesn't end the drag. */
    releaseKey() {
      if (heldBy === 'key') release();
    },
  };
}

/** The handlers for a native slider, whose drags and held keys are one undo step each. */
export function useSliderGesture() {
  const { session } = useEditor();
  const [{ press, release, releaseKey, ...rest }] = useState(() => createSliderGesture(session));
  useEffect(() => release, [release]);
  return {
    ...rest,
    handlers: {
      onPointerDown: () => press('pointer'),
      onPointerUp: release,
      onPointerCancel: release,
      onLostPointerCapture: release,
      onKeyDown({ key }: { key: string }) {
        if (SLIDING_KEYS.some((start) => key.startsWith(start))) press('key');
      },
      onKeyUp: releaseKey,
      onBlur: release,
    },
  };
}
