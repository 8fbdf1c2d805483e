import { type KeyboardEvent, useState } from 'react';
import { createArrowGesture } from '../arrow-gesture.ts';
import { type Editor, useEditor, useEscape } from '../editor-context.tsx';
import { deleteDoodleSelection } from './doodle-edits.ts';
import { doodlesOf, selectedText, useDoodles } from './doodle-state.ts';
import { fromMiddle, screenToPictureDistance } from './picture-space.ts';
import { moveDoodleSelection } from './selection.ts';
import { cornerOf, openTextEditor } from './text-edits.ts';

const stepOf = ({ shiftKey }: KeyboardEvent) => (shiftKey ? 10 : 1);

/** The keys on the picture that move, delete and edit the selection, and that start a new text. */
export function useSelectionKeys() {
  const editor = useEditor();
  const doodles = doodlesOf(editor);
  const isSelectedByKeys = useDoodles(
    ({ isReachedByKeys, selectedIds }) => isReachedByKeys && selectedIds.length > 0,
  );
  useEscape(isSelectedByKeys, () => {
    doodles.setState({ selectedIds: [] });
    // The focused handle disappears with the selection.
    doodles.getState().surface?.focus({ preventScroll: true });
  });
  return useState(() => createSelectionKeys(editor))[0];
}

function createSelectionKeys(editor: Editor) {
  const { session, view } = editor;
  const doodles = doodlesOf(editor);
  const moving = createArrowGesture(session, (snapshot, { x, y }, event) => {
    const { selectedIds } = doodles.getState();
    if (selectedIds.length === 0) return undefined;
    const step = stepOf(event);
    const way = screenToPictureDistance(view.getState(), { x: x * step, y: y * step });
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
        // If the key is still held, it has just closed a text, which must not open again.
        (event.key === 'Enter' && !event.repeat && write(editor)) ||
        (['Delete', 'Backspace'].includes(event.key) && deleteDoodleSelection(editor));
      if (isDone) event.preventDefault();
    },
  };
}

/**
 * Opens the selected text. With the text tool, starts a new one in the middle of the visible part.
 */
function write(editor: Editor) {
  const view = editor.view.getState();
  const text = selectedText(editor);
  const { tool } = doodlesOf(editor).getState();
  if (!text && tool !== 'text') return false;
  const place = text ? cornerOf(text, view.displaySize) : fromMiddle(view, { x: 0, y: 0 });
  openTextEditor(editor, place, text);
  return true;
}
