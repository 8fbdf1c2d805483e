import { type KeyboardEvent, useState } from 'react';
import { createArrowGesture } from '../arrow-gesture.ts';
import { type Editor, useEditor } from '../editor-context.tsx';
import { deleteDoodleSelection } from './doodle-edits.ts';
import { doodlesOf, selectedText } from './doodle-state.ts';
import { fromMiddle, wayOnPicture } from './picture-space.ts';
import { moveDoodleSelection } from './selection.ts';
import { cornerOf, openTextEditor } from './text-edits.ts';

const stepOf = ({ shiftKey }: KeyboardEvent) => (shiftKey ? 10 : 1);

/** What is selected can be moved, deleted and written anew without a pointer, and a text begun. */
export function useSelectionKeys() {
  const editor = useEditor();
  return useState(() => createSelectionKeys(editor))[0];
}

function createSelectionKeys(editor: Editor) {
  const { session, view } = editor;
  const doodles = doodlesOf(editor);
  const moving = createArrowGesture(session, (snapshot, { x, y }, event) => {
    const { selectedIds } = doodles.getState();
    if (selectedIds.length === 0) return undefined;
    const step = stepOf(event);
    const way = wayOnPicture(view.getState(), { x: x * step, y: y * step });
    const { displaySize } = view.getState();
    const { doodleObjects } = snapshot;
    return {
      ...snapshot,
      doodleObjects: moveDoodleSelection(doodleObjects, selectedIds, way, displaySize),
    };
  });
  return {
    ...moving,
    onKeyDown(event: KeyboardEvent) {
      const isMeant = session.store.getState().activeTool === 'doodle';
      if (!isMeant || event.ctrlKey || event.metaKey || event.altKey) return;
      moving.onKeyDown(event);
      const isDone =
        // A key that is still held has just ended a text.
        (event.key === 'Enter' && !event.repeat && write(editor)) ||
        (['Delete', 'Backspace'].includes(event.key) && deleteDoodleSelection(editor));
      if (isDone) event.preventDefault();
    },
  };
}

/** In the text that is selected, or with the text tool where the pen is or in the middle of what is seen. */
function write(editor: Editor) {
  const view = editor.view.getState();
  const text = selectedText(editor);
  const { tool, keyPen } = doodlesOf(editor).getState();
  if (!text && tool !== 'text') return false;
  const place = text
    ? cornerOf(text, view.displaySize)
    : (keyPen?.place ?? fromMiddle(view, { x: 0, y: 0 }));
  openTextEditor(editor, place, text);
  return true;
}
