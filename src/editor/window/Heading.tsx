import type { RefObject } from 'react';
import { perEditor, useEdit, useEditor } from '../editor-context.tsx';
import styles from './heading.module.css';

const TITLE_MAX_LENGTH = 140;
/** What somebody has called it, also while the whole page has to go. */
const chosenOf = perEditor((): { title?: string } => ({}));

interface HeadingProps {
  title: RefObject<HTMLInputElement | null>;
  sourceTitle: string;
  sourcePrompt: string;
}

/** What the result will be called, what the picture was made from, and what went wrong. */
export function Heading({ title, sourceTitle, sourcePrompt }: HeadingProps) {
  const error = useEdit((edit) => edit.error);
  const chosen = chosenOf(useEditor());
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
      {sourcePrompt && <p className={styles.prompt}>{sourcePrompt}</p>}
      <div aria-live="polite">
        {error && (
          <p className={styles.error} data-testid="image-edit-error">
            {error}
          </p>
        )}
      </div>
    </div>
  );
}
