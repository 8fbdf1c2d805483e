import { useEffect, useEffectEvent, useRef } from 'react';
import type { ClosingEvent } from '../../../shared/page-bridge.ts';
import { commitOpenTextEditor } from '../doodle/text-edits.ts';
import type { Editor } from '../editor-context.tsx';

/** Accepts the edits for a person who closes Morlavex and has chosen to save first. */
export function useAcceptOnClosing(editor: Editor, accept: () => void) {
  const isAccepted = useRef(false);
  const onClosing = useEffectEvent(({ waitsFor }: ClosingEvent) => {
    // While a generation is awaited, the person can go on editing.
    if (!waitsFor?.isSaving || waitsFor.generations > 0) {
      isAccepted.current = false;
      return;
    }
    const { getState } = editor.session.store;
    // Only once, since a picture that can't be saved stays open with the reason.
    if (isAccepted.current || getState().busyWith) return;
    commitOpenTextEditor(editor);
    if (getState().undoStack.length === 0) return;
    isAccepted.current = true;
    accept();
  });
  useEffect(() => window.morlavex?.onClosing((event) => onClosing(event)), []);
}
