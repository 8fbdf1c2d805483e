/*
 * Puts the controls for existing drawings over the picture. The tab stops, the selection box and
 * the text field lie inside PictureSpace, the toolbar outside it. The text field is keyed by its
 * id and corner, so editing another text or starting at another spot mounts a fresh field instead
 * of reusing the old one's state.
 */
import { useShallow } from 'zustand/react/shallow';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import { PictureSpace } from '../PictureSpace.tsx';
import { DoodleSelectionBox } from './DoodleSelectionBox.tsx';
import { DoodleTextField } from './DoodleTextField.tsx';
import { DoodleTextTabStop } from './DoodleTextTabStop.tsx';
import styles from './doodle-grips.module.css';
import { isText, useDoodles } from './doodle-state.ts';
import { SelectionToolbar } from './SelectionToolbar.tsx';
import { selectionFrameOf } from './selection.ts';

/** The handles of the selection, the open text field, and the places where Tab finds the texts. */
export function DoodleGrips() {
  const editor = useEditor();
  const objects = useEdit(({ snapshot }) => snapshot.doodleObjects);
  const displaySize = useView((view) => view.displaySize);
  const { selectedIds, textEdit } = useDoodles(
    useShallow(({ selectedIds, textEdit }) => ({ selectedIds, textEdit })),
  );
  // Reduced to a boolean, so the value changes when the lasso begins and ends, not with each point
  // added to it.
  const isCatching = useDoodles(({ lasso }) => lasso.length > 0);
  const isErasing = useDoodles(({ eraserTrail }) => eraserTrail.length > 0);
  // While a text is being edited there is no frame, which hides both the selection box and the
  // toolbar.
  const frame = textEdit ? undefined : selectionFrameOf(objects, selectedIds, displaySize);
  return (
    <>
      <PictureSpace isOpen>
        <div className={styles.grips}>
          {objects.filter(isText).map((text) => (
            <DoodleTextTabStop key={text.id} text={text} />
          ))}
          {frame && <DoodleSelectionBox frame={frame} />}
          {textEdit && (
            <DoodleTextField
              key={`${textEdit.id} ${textEdit.corner.x} ${textEdit.corner.y}`}
              textEdit={textEdit}
            />
          )}
        </div>
      </PictureSpace>
      {isCatching && <span hidden data-testid="image-edit-doodle-lasso" />}
      {isErasing && <span hidden data-testid="image-edit-doodle-eraser-trail" />}
      {frame && <SelectionToolbar editor={editor} frame={frame} />}
    </>
  );
}
