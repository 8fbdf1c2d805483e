/*
 * Shows the title of the canvas as a field that can be renamed in place, with a short word on the
 * state of saving beside it. A new name goes into the document as an edit, and the title comes
 * back from the same store.
 */
import { EditableName } from '../../canvas/view/EditableName.tsx';
import { canvas, useCanvas } from '../../document/store.ts';
import { useProject } from '../../workflow/index.ts';
import styles from './top-bar.module.css';

/** The name of the open canvas, and whether it is saved. */
export function CanvasTitle() {
  const title = useCanvas((state) => state.title);
  return (
    <div className={styles.canvasName}>
      <span className={styles.name} data-silent>
        <EditableName
          name={title}
          label="Canvas title"
          hint="Click to rename"
          opensAtOnce
          testId="topbar-title"
          className={styles.title}
          inputClassName={styles.titleField}
          onRename={(next) => canvas.edit({ kind: 'title', title: next })}
        />
      </span>
      <SaveState />
    </div>
  );
}

function SaveState() {
  const isSaving = useProject((project) => project.isSaving);
  const isEdited = useCanvas(({ version, savedVersion }) => version !== savedVersion);
  // A canvas counts as begun once it has an id or at least one node. An empty one without an id
  // shows no state, unless it is being saved.
  const isBegun = useCanvas(
    ({ workflowId, nodes }) => workflowId !== undefined || nodes.length > 0,
  );
  if (!isSaving && !isBegun) return null;
  return (
    <span
      className={styles.saveState}
      role="status"
      // Screen readers can read this, but don't announce each change, which would happen all the time.
      aria-live="off"
      data-testid="topbar-save-state"
    >
      {isSaving ? 'Saving' : isEdited ? 'Edited' : 'Saved'}
    </span>
  );
}
