import { EditableName } from '../../canvas/view/EditableName.tsx';
import { canvas, hasUnsavedChanges, useCanvas } from '../../document/store.ts';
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
          hint="Double-click to rename"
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
  const isChanged = useCanvas(hasUnsavedChanges);
  const isSaved = useCanvas(({ workflowId }) => workflowId !== undefined);
  if (!isSaving && !isChanged && !isSaved) return null;
  return (
    <span
      className={styles.saveState}
      role="status"
      // Screen readers can read this, but don't announce each change, which would happen all the time.
      aria-live="off"
      data-testid="topbar-save-state"
    >
      {isSaving ? 'Saving' : isChanged ? 'Edited' : 'Saved'}
    </span>
  );
}
