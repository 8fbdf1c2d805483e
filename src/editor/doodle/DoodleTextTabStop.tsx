/*
 * Lays a button exactly over a text on the picture. Focusing it makes this text the whole
 * selection, replacing any earlier one, and the handlers from `useSelectionKeys` are attached to
 * it.
 */
import { useEditor, useView } from '../editor-context.tsx';
import type { DoodleText } from '../model/doodles.ts';
import styles from './doodle-grips.module.css';
import { doodlesOf } from './doodle-state.ts';
import { useSelectionKeys } from './selection-keys.ts';

/** Makes a text on the picture reachable by the Tab key. */
export function DoodleTextTabStop({ text }: { text: DoodleText }) {
  const editor = useEditor();
  const keys = useSelectionKeys();
  // A text's `x` and `y` are its middle, in fractions of the picture. On 800px, a middle of 0.5
  // and a width of 0.2 give a left edge of 320px.
  const { width, height } = useView(({ displaySize }) => displaySize);
  return (
    <button
      type="button"
      className={styles.textStop}
      style={{
        left: (text.x - text.width / 2) * width,
        top: (text.y - text.height / 2) * height,
        width: text.width * width,
        height: text.height * height,
        rotate: `${text.rotation}deg`,
      }}
      aria-label={`Text "${text.text}". Use arrow keys to move it, Enter to change it.`}
      data-testid="image-edit-doodle-text"
      onFocus={() => doodlesOf(editor).setState({ selectedIds: [text.id] })}
      {...keys}
    />
  );
}
