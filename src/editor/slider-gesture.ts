import { useEffect, useState } from 'react';
import { useEditor } from './editor-context.tsx';
import type { EditGesture, EditSession } from './model/edit-session.ts';
import type { EditSnapshot } from './model/snapshot.ts';

const SLIDING_KEYS = ['Arrow', 'Page', 'Home', 'End'];

/** Each drag is one step to undo, and so is each held key, however far it goes. */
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
    /** What sets a value without a hand or a key, such as a screen reader, makes a step of its own. */
    change(next: (before: EditSnapshot) => EditSnapshot) {
      const { before, show } = begin();
      show(next(before));
      if (!heldBy) release();
    },
    release,
    /** Keys that are let go during a drag, such as those for undo, don't end it. */
    releaseKey() {
      if (heldBy === 'key') release();
    },
  };
}

/** The same for a native slider, with the handlers that it takes. */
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
