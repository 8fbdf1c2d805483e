import type { RefObject } from 'react';
import { useSpokenNews } from '../../ui/spoken-news.tsx';
import { perEditor, useEdit, useEditor } from '../editor-context.tsx';
import styles from './heading.module.css';

const TITLE_MAX_LENGTH = 140;
/**
 * The title that the person has typed. It is kept when the editor is removed from the page for a while.
 */
const chosenOf = perEditor((): { title?: string } => ({}));

interface HeadingProps {
  title: RefObject<HTMLInputElement | null>;
  sourceTitle: string;
  sourcePrompt: string;
}

/** The title for the saved picture, the prompt of the original, and the last error. */
export function Heading({ title, sourceTitle, sourcePrompt }: HeadingProps) {
  const error = useEdit((edit) => edit.error);
  useSpokenNews(error);
  const chosen = chosenOf(useEditor());
  // A short prompt is the title as well.
  const saysMore = sourcePrompt.toLowerCase() !== sourceTitle.toLowerCase();
  return (
    <div className={styles.heading}>
      <input
        ref={title}
        className={styles.title}
        aria-label="Image name"
        data-testid="image-edit-title"
        defaultValue={chosen.title ?? (sourceTitle || 'Edit Image')}
        onChange={({ currentTarget }) => {
          chosen.title = currentTarget.value;
        }}
        maxLength={TITLE_MAX_LENGTH}
        spellCheck={false}
        autoComplete="off"
      />
      {saysMore && <p className={styles.prompt}>{sourcePrompt}</p>}
      {error && (
        <p className={styles.error} data-testid="image-edit-error">
          {error}
        </p>
      )}
    </div>
  );
}
