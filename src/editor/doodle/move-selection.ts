/*
 * Shifts the selected doodles with the pointer and tells a drag from a click, working out each
 * move from the snapshot before the gesture and the whole way from the start, so that nothing adds
 * up between events.
 */
import type { Editor } from '../editor-context.tsx';
import type { DoodleText } from '../model/doodles.ts';
import type { EditGesture } from '../model/edit-session.ts';
import type { Point } from '../view-layout.ts';
import type { DoodleGesture } from './doodle-gesture.ts';
import { doodlesOf } from './doodle-state.ts';
import { picturePointAt } from './picture-space.ts';
import { moveDoodleSelection } from './selection.ts';
import { openTextEditor } from './text-edits.ts';

const MOVES_AFTER_PX = 3;

/** Moves the selection with the pointer. A click on a text opens it for writing. */
export function moveSelection(
  editor: Editor,
  { before, show }: EditGesture,
  start: Point,
  textToOpen?: DoodleText,
): DoodleGesture {
  const { displaySize } = editor.view.getState();
  const { selectedIds } = doodlesOf(editor).getState();
  let hasMoved = false;
  return {
    follow(events) {
      const point = picturePointAt(editor, events.at(-1) as PointerEvent);
      if (!point) return;
      const delta = { x: point.x - start.x, y: point.y - start.y };
      const way = Math.hypot(delta.x * displaySize.width, delta.y * displaySize.height);
      // Once true it stays true, so a drag that returns to its start isn't taken for a click. At
      // 1000 by 500 pixels, a delta of 0.002 both ways is about 2.2 pixels, still a click.
      hasMoved ||= way >= MOVES_AFTER_PX;
      if (!hasMoved) return;
      const { doodleObjects } = before;
      show({
        ...before,
        doodleObjects: moveDoodleSelection(doodleObjects, selectedIds, delta, displaySize),
      });
    },
    afterwards() {
      if (textToOpen && !hasMoved) openTextEditor(editor, start, textToOpen);
    },
  };
}
