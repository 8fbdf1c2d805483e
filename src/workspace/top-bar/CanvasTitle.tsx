import { useState } from 'react';
import { canvas, useCanvas } from '../../canvas/store.ts';
import { useProject } from '../../workflow/index.ts';
import styles from './top-bar.module.css';

/** The name of the open canvas; a double click opens it for writing. */
export function CanvasTitle() {
  const title = useCanvas((state) => state.title);
  const [typed, setTyped] = useState<string>();
  if (typed === undefined) {
    return (
      <>
        <button
          type="button"
          className={styles.title}
          title="Double-click to rename"
          data-testid="topbar-title"
          onClick={(event) => event.detail !== 1 && setTyped(title)}
        >
          {title}
        </button>
        <SaveState />
      </>
    );
  }
  const commit = () => {
    const next = typed.trim();
    if (next) canvas.edit({ kind: 'title', title: next });
    setTyped(undefined);
  };
  return (
    <input
      className={styles.titleField}
      aria-label="Canvas title"
      data-testid="topbar-title-input"
      ref={(field) => field?.focus()}
      onFocus={(event) => event.target.select()}
      value={typed}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={commit}
      onKeyDown={(event) => {
        if (event.key === 'Enter') commit();
        if (event.key === 'Escape') setTyped(undefined);
      }}
    />
  );
}

function SaveState() {
  const isSaving = useProject((project) => project.isSaving);
  const isChanged = useCanvas(
    ({ nodes, version, savedVersion }) => nodes.length > 0 && version !== savedVersion,
  );
  const isSaved = useCanvas(({ workflowId }) => workflowId !== undefined);
  if (!isSaving && !isChanged && !isSaved) return null;
  return (
    <span className={styles.saveState} role="status" data-testid="topbar-save-state">
      {isSaving ? 'Saving' : isChanged ? 'Edited' : 'Saved'}
    </span>
  );
}
