import type { Editor } from '../editor-context.tsx';
import type { DoodleObject, DoodleText } from '../model/doodles.ts';
import type { Size } from '../model/geometry.ts';
import type { EditSnapshot } from '../model/snapshot.ts';
import {
  commitObjects,
  doodlesOf,
  NO_DOODLE_EDITING,
  objectsOf,
  replaceObject,
  selectedText,
} from './doodle-state.ts';
import type { DoodleSettings, DoodleTool } from './doodle-tools.ts';
import { copyDoodleSelection, type LayerMove, reorderDoodleObjects } from './selection.ts';
import { commitOpenTextEditor, measureAutoTextWidth, measureTextHeight } from './text-edits.ts';
import { TEXT_SIZE_PX } from './text-style.ts';

const MAX_RESTYLED_BOX = 0.9;

/**
 * Ends what the person is doing with drawings: an open text is stored, and nothing is selected any more.
 */
export function endDoodleEditing(editor: Editor) {
  commitOpenTextEditor(editor);
  doodlesOf(editor).setState(NO_DOODLE_EDITING);
}

export function selectDoodleTool(editor: Editor, tool: DoodleTool) {
  endDoodleEditing(editor);
  doodlesOf(editor).setState({ tool });
}

/** Sets the colour for the next drawings, and changes the selected text if only that is selected. */
export function applyDoodleColor(
  editor: Editor,
  color: string,
  change = (next: (before: EditSnapshot) => EditSnapshot) =>
    editor.session.commitSnapshot(next(editor.session.store.getState().snapshot)),
) {
  doodlesOf(editor).setState({ color });
  const text = selectedText(editor);
  if (!text) return;
  change((before) => ({
    ...before,
    doodleObjects: replaceObject(before.doodleObjects, { ...text, color }),
  }));
}

export function applyDoodleSettings(editor: Editor, changed: Partial<DoodleSettings>) {
  const doodles = doodlesOf(editor);
  doodles.setState(({ settings }) => ({ settings: { ...settings, ...changed } }));
  const text = selectedText(editor);
  if (text && Object.keys(changed).some((name) => name.startsWith('text'))) {
    const { displaySize } = editor.view.getState();
    commitObjects(editor, replaceObject(objectsOf(editor), restyle(text, changed, displaySize)));
  }
}

function restyle(
  text: DoodleText,
  {
    textSize: size = text.size,
    textFamily: family = text.family,
    textAlign: align = text.align,
    textAutoSize: autoSize = text.autoSize,
  }: Partial<DoodleSettings>,
  picture: Size,
): DoodleText {
  const growth = TEXT_SIZE_PX[size] / TEXT_SIZE_PX[text.size];
  const fontSize = text.fontSize * growth;
  const restyled = { ...text, fontSize, size, family, align, autoSize };
  let { width, height } = text;
  if (size !== text.size) {
    // The limit below may have cut the box off at a larger size, so it is at least as wide as its words.
    const words = autoSize ? measureAutoTextWidth(restyled, picture) : 0;
    width = Math.max(words, width * growth);
    height = measureTextHeight(restyled, picture);
  }
  // Another font makes the text wider or narrower, so its width is measured again.
  if (autoSize && (family !== text.family || !text.autoSize)) {
    width = measureAutoTextWidth(restyled, picture);
  }
  return {
    ...restyled,
    width: Math.min(MAX_RESTYLED_BOX, width),
    height: Math.min(MAX_RESTYLED_BOX, height),
  };
}

/**
 * Keeps only these objects. The focused handle may disappear with a deleted object, so the layer takes
 * the focus.
 */
function deleteAllBut(editor: Editor, left: readonly DoodleObject[]) {
  commitObjects(editor, left);
  doodlesOf(editor).getState().surface?.focus({ preventScroll: true });
}

export function clearAllDoodles(editor: Editor) {
  endDoodleEditing(editor);
  deleteAllBut(editor, []);
}

export function duplicateDoodleSelection(editor: Editor) {
  const doodles = doodlesOf(editor);
  const objects = objectsOf(editor);
  const { displaySize } = editor.view.getState();
  const copies = copyDoodleSelection(objects, doodles.getState().selectedIds, displaySize);
  if (copies.length === 0) return;
  commitObjects(editor, [...objects, ...copies]);
  doodles.setState({ selectedIds: copies.map(({ id }) => id) });
}

/** Deletes the selected drawings. Answers whether there were any. */
export function deleteDoodleSelection(editor: Editor) {
  const { selectedIds } = doodlesOf(editor).getState();
  const left = objectsOf(editor).filter(({ id }) => !selectedIds.includes(id));
  if (selectedIds.length > 0) deleteAllBut(editor, left);
  return selectedIds.length > 0;
}

export function changeDoodleLayerOrder(editor: Editor, move: LayerMove) {
  const { selectedIds } = doodlesOf(editor).getState();
  commitObjects(editor, reorderDoodleObjects(objectsOf(editor), selectedIds, move));
}
