/*
 * Lists the library entries as cards in a window whose open state lives in a store outside the
 * component. Choosing a card closes the window through that store and places the entry's recipe on
 * the canvas. An entry that can't be run stays visible but disabled, with a hint in place of its
 * description.
 */
import { useId } from 'react';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { Window, WindowHeader } from '../../ui/window.tsx';
import { NODE_LIBRARY_ENTRIES, type NodeLibraryEntry } from './entries.ts';
import styles from './node-library.module.css';
import { closeNodeLibrary, useNodeLibraryOpen } from './open-state.ts';
import { canRunRecipe, placeRecipe } from './place-recipe.ts';
import { RecipePreview } from './RecipePreview.tsx';

/** The window with all nodes and ready-made groups of nodes that can be added. */
export const NodeLibraryModal = () => (
  <Window
    isOpen={useNodeLibraryOpen()}
    className={styles.library}
    aria-label="Add a node"
    testId="node-library-modal"
    firstFocus="ul button"
    onClose={closeNodeLibrary}
  >
    <WindowHeader
      caption="Add to canvas"
      title="New node"
      closeLabel="Close node library"
      closeTestId="node-library-close"
    />
    <ul className={styles.entries}>
      {NODE_LIBRARY_ENTRIES.map((entry) => (
        <li key={entry.id}>
          <EntryCard entry={entry} />
        </li>
      ))}
    </ul>
  </Window>
);

function EntryCard({ entry }: { entry: NodeLibraryEntry }) {
  const { playClickSound, playHoverSound } = useSounds();
  // The label replaces the button's text for screen readers, so the description is tied to it by
  // this id. A reference also reaches hidden text, which is why the span can be hidden from being
  // read on its own.
  const description = useId();
  // Decides three things together: whether the button is enabled, whether it sounds on hovering
  // and which text it shows.
  const isUsable = canRunRecipe(entry);
  return (
    <button
      type="button"
      className={styles.entry}
      aria-label={entry.title}
      aria-describedby={description}
      data-testid={`node-library-item-${entry.id.replace(/[^a-z0-9]+/g, '-')}`}
      disabled={!isUsable}
      onPointerEnter={isUsable ? playHoverSound : undefined}
      onClick={() => {
        playClickSound();
        closeNodeLibrary();
        placeRecipe(entry);
      }}
    >
      <RecipePreview entry={entry} />
      <span className={styles.words}>
        <span className={styles.title}>{entry.title}</span>
        <span id={description} className={styles.description} aria-hidden>
          {isUsable
            ? entry.description
            : 'Needs your own Fal AI key. You can add one in the settings.'}
        </span>
      </span>
    </button>
  );
}
