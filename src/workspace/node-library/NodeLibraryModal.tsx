import { X } from 'lucide-react';
import { useId, useLayoutEffect, useRef } from 'react';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { useLingering } from '../../ui/use-lingering.ts';
import { useModalTouchLock } from '../../ui/use-modal-touch-lock.ts';
import { NODE_LIBRARY_ENTRIES, type NodeLibraryEntry } from './entries.ts';
import styles from './node-library.module.css';
import { closeNodeLibrary, useNodeLibraryOpen } from './open-state.ts';
import { placeRecipe } from './place-recipe.ts';
import { RecipePreview } from './RecipePreview.tsx';

/** Everything that can be added to the canvas, as nodes ready to be used. */
export function NodeLibraryModal() {
  const isOpen = useNodeLibraryOpen();
  const { shown, isLeaving } = useLingering(isOpen || undefined);
  return shown && <NodeLibrary isLeaving={isLeaving} />;
}

function NodeLibrary({ isLeaving }: { isLeaving: boolean }) {
  const dialog = useRef<HTMLDialogElement>(null);
  useModalTouchLock(true);
  useLayoutEffect(() => {
    const element = dialog.current;
    if (isLeaving) return;
    element?.showModal();
    element?.querySelector<HTMLElement>('ul button')?.focus({ preventScroll: true });
    // The canvas answers again while the dialog is still fading.
    return () => element?.close();
  }, [isLeaving]);

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape does the same as a click beside it.
    <dialog
      ref={dialog}
      className={styles.library}
      aria-label="Add a node"
      data-modal-touch-lock="true"
      data-testid="node-library-modal"
      onCancel={(event) => {
        event.preventDefault();
        closeNodeLibrary();
      }}
      onClick={(event) => {
        if (event.target === event.currentTarget) closeNodeLibrary();
      }}
    >
      <header className={styles.header}>
        <div>
          <p className={styles.overline}>Add to canvas</p>
          <h2 className={styles.heading}>New node</h2>
        </div>
        <button
          type="button"
          className={styles.close}
          aria-label="Close node library"
          data-testid="node-library-close"
          onClick={closeNodeLibrary}
        >
          <X size={18} aria-hidden />
        </button>
      </header>
      <ul className={styles.entries}>
        {NODE_LIBRARY_ENTRIES.map((entry) => (
          <li key={entry.id}>
            <EntryCard entry={entry} />
          </li>
        ))}
      </ul>
    </dialog>
  );
}

function EntryCard({ entry }: { entry: NodeLibraryEntry }) {
  const { playClickSound, playHoverSound } = useSounds();
  const description = useId();
  return (
    <button
      type="button"
      className={styles.entry}
      aria-label={entry.title}
      aria-describedby={description}
      data-testid={`node-library-item-${entry.id.replace(/[^a-z0-9]+/g, '-')}`}
      onPointerEnter={playHoverSound}
      onClick={() => {
        playClickSound();
        closeNodeLibrary();
        placeRecipe(entry);
      }}
    >
      <RecipePreview entry={entry} />
      <span className={styles.words}>
        <span className={styles.title}>{entry.title}</span>
        <span id={description} className={styles.description}>
          {entry.description}
        </span>
      </span>
    </button>
  );
}
